/*
 * Keeps a fixed table of plug-ins, from which hosts read IDs and create instances by index.
 * Lookups succeed only while at least one host has initialised the library.
 */
#include "frameworks/KxDSP/CDSPLibLoader.h"

#include "frameworks/KxDSP/ChannelEQ.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"

namespace {

struct Entry {
    uint32_t id;
    std::unique_ptr<KxDSPPlugIn> (*make)();
};

template <typename PlugIn>
constexpr Entry entry()
{
    // The lambda names its return type because make_unique gives a pointer to the derived class,
    // while all entries need the same function type.
    return {PlugIn::kPlugInID, []() -> std::unique_ptr<KxDSPPlugIn> { return std::make_unique<PlugIn>(); }};
}

constexpr Entry kPlugIns[] = {entry<ChannelEQ>(), entry<Loopback>(), entry<Playback>()};
constexpr auto kNumPlugIns = int32_t(std::size(kPlugIns));

// With two hosts, the library stays usable after the first UnInitPlugIns(), as the count only
// falls from 2 to 1.
int s_numHosts = 0;

const Entry* entryAt(int32_t index)
{
    return s_numHosts > 0 && index >= 0 && index < kNumPlugIns ? &kPlugIns[index] : nullptr;
}

}  // namespace

int32_t CDSPLibLoader::InitPlugInsForHost(TDSPLibType)
{
    ++s_numHosts;
    return kNumPlugIns;
}

void CDSPLibLoader::UnInitPlugIns() { --s_numHosts; }

uint32_t CDSPLibLoader::GetPlugInIDByIndex(int32_t index)
{
    const Entry* found = entryAt(index);
    return found ? found->id : 0;
}

std::unique_ptr<KxDSPPlugIn> CDSPLibLoader::NewPlugInByIndex(int32_t index)
{
    const Entry* found = entryAt(index);
    return found ? found->make() : nullptr;
}
