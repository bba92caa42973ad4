/*
 * Keeps the engine's tempo, sample rates and transport position, mostly in the state shared with
 * the processing parts. The host asks for one rate while the device may run at another, so
 * positions are converted between the two when the host reads the location. Vari-pitch and
 * scrubbing change the playing speed without changing the host's rate. Starting, stopping and the
 * device position are left to the drivers that derive from this class.
 */
#include "kxaudioengine/Engine/MD.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/Clock.h"

namespace {

MD* g_current = nullptr;  // the engine whose streams may be processed on other machines

constexpr std::array<Long, 12> kFixedRates { 44100, 48000, 88200, 96000, 32000, 64000, 22050, 11025, 24000, 12000,
    176400, 192000 };
constexpr size_t kMaxDeviceRates = 32;

// Returns value * numerator / denominator. If the denominator is 0, returns the end of the timeline, or 0.
Position scaled(Position value, Long numerator, Long denominator)
{
    if (denominator == 0)
        return value != 0 && numerator != 0 ? 0x7FFF0000 : 0;
    // Multiplying first keeps the precision: 441 * 48000 / 44100 is 480, whereas dividing the
    // rates first would give 441.
    return value * numerator / denominator;
}

}  // namespace

MD::MD()
    : m_threads(m_parts, [this](eProcessLevel level, PlanReader& reader) { m_processor.Process(level, reader); })
{
    // The newest engine decides: one without the preference also clears the entry of an older
    // engine.
    g_current = CMDConfiguration::GetIntPreference(kPrefDistributed, 0) ? this : nullptr;
}

MD::~MD()
{
    MD::Exit();
    // A newer engine may have taken the entry, which then has to stay.
    if (g_current == this)
        g_current = nullptr;
}

Long MDGetCPULoadSpider(int, int)
{
    return g_current && g_current->parts().nodeMaster ? CMDNodeInterface::GetLoad(g_current->parts().nodeMaster) : 0;
}

uint32_t MD::GetTickCount() { return ticksNow(); }
void MD::ThreadDelay(uint32_t ticks) { sleepTicks(ticks); }
Position MD::GetDriverLocation() { return 0; }

void MD::CompileRouting(Compile when)
{
    if (when == Compile::Now) {
        m_routing.compileIfNeeded();
        // Runs after the compile, and just on this path; Later leaves nothing but a request.
        updateFileTracks();
    } else {
        m_routing.request();
    }
}

void MD::SetTempo(float tempo)
{
    m_tempo = tempo;
    CompileRouting(Compile::Now);
    m_parts.streams.forEach([=](MDStream& stream) {
        for (const auto& plug : stream.chain)
            plug->SetTempo(tempo);
    });
}

// ---- Rates ---------------------------------------------------------------------------------------------------------

Long MD::GetSupportedSampleRate(int index, bool ofDevice)
{
    // The explicit span gives both branches a common type, as one is a vector and the other an
    // array. An index outside the list yields 0.
    const std::span<const Long> rates = ofDevice ? std::span<const Long>(m_deviceRates) : kFixedRates;
    return index >= 0 && size_t(index) < rates.size() ? rates[size_t(index)] : 0;
}

void MD::AddAvailableHWSampleRate(Long rate)
{
    if (m_deviceRates.size() < kMaxDeviceRates)
        m_deviceRates.push_back(rate);
}

Long MD::SetSampleRate(Long rate)
{
    // Picks the device rate closest to the wanted one; on a tie, the one added first. With 44100
    // and 48000 available, 96000 selects 48000 for the device while the engine keeps 96000.
    // Without a list, the device gets the wanted rate itself. The 64-bit difference cannot
    // overflow.
    const auto nearest = std::min_element(m_deviceRates.begin(), m_deviceRates.end(),
        [=](Long a, Long b) { return std::abs(int64_t(a) - rate) < std::abs(int64_t(b) - rate); });
    auto& state = m_parts.state;
    state.deviceRate = nearest == m_deviceRates.end() ? rate : *nearest;
    state.sampleRate = rate;
    // Ends any vari-pitch, as the current rate equals the nominal one again.
    state.currentRate = rate;
    m_rampSeen = -1;
    CMDNodeInterface::SetSampleRate(m_parts.nodeMaster, rate);
    return 0;
}

Long MD::GetSampleRate() { return m_parts.state.sampleRate; }

Long MD::SetVariPitchDelta(Long delta)
{
    auto& state = m_parts.state;
    // The delta counts from the nominal rate, not the current one, so repeated calls do not add
    // up: 44100 with 2205 gives 46305 each time.
    const int64_t rate = int64_t(state.sampleRate) + delta;
    if (state.scrubEnabled) {
        state.scrubRate = Long(std::clamp<int64_t>(rate, INT32_MIN, INT32_MAX));
        return 0;
    }
    const auto current = Long(std::clamp<int64_t>(rate, 5000, 192000));
    // The filters for the new ratio are prepared before the rate is stored in the shared state.
    DeviceCallback::prepareFilters(current, state.deviceRate);
    state.currentRate = current;
    return 0;
}

// While the tracks are scrubbed, SetVariPitchDelta sets their speed. Below 0 they play backwards.
Long MD::EnableScrub(Long on)
{
    m_parts.state.scrubEnabled = on;
    // Scrubbing begins at normal forward speed until SetVariPitchDelta sets another.
    m_parts.state.scrubRate = m_parts.state.sampleRate.get();
    CompileRouting(Compile::Later);
    return 0;
}

// ---- Transport -----------------------------------------------------------------------------------------------------

Long MD::Primed() { return m_primedState > 0; }
Long MD::Start(unsigned char) { return kUnsupported; }
Long MD::Stop(unsigned char) { return kUnsupported; }
Long MD::Started() { return m_parts.state.runState > 0; }

Long MD::SetSyncCallback(SyncCallback callback)
{
    m_syncCallback = callback;
    return 0;
}

Long MD::SetLocation(Long position)
{
    m_location = position;
    return 0;
}

Long MD::SetPunchInOut(Long punchIn, Long punchOut)
{
    m_parts.state.punchIn = punchIn;
    m_parts.state.punchOut = punchOut;
    return 0;
}

// outputTime and outputPos describe one moment, on the device's clock and on the engine's. The
// device frames since then are converted to the current rate and added. With outputTime 48000,
// outputPos 44100, device position 48480 and rates 48000 and 44100, 480 frames become 441, and the
// result is 44539.
Position MD::playedPosition()
{
    const auto& state = m_parts.state;
    const Position outputTime = state.outputTime;
    const Position outputPos = state.outputPos;
    const Position device = state.synchronous ? outputTime : GetDriverLocation();
    if (outputPos == outputTime)
        return device;
    return scaled(device - outputTime, state.currentRate, state.deviceRate) + outputPos - 2;
}

Long MD::GetLocation()
{
    const auto& state = m_parts.state;
    // While stopped the answer is 0, not the location given to SetLocation.
    if (state.runState <= 0)
        return 0;
    Position position = playedPosition();
    if (state.scrubEnabled)
        position = scaled(position - state.outputPos, state.scrubRate, state.currentRate) + state.scrubPos - 2;
    // The timeline of tracks and recordings ends at INT32_MAX.
    return Long(std::min<Position>(m_location + position, INT32_MAX));
}
