/*
 * Works out the silenced strips anew from the current settings and solos, without keeping a graph.
 * It first takes all sources except tuners as silenced, then removes what is connected to a soloed
 * strip. leadsTo() tests a single direct connection, and follow() extends it to whole chains.
 */
#include "pelionpro/core/Solo.h"

#include <vector>

namespace pelion {

namespace {

// Whether the signal of one strip goes straight into another one.
bool leadsTo(const Strip& from, const Strip& to)
{
    const auto leadsToBus = [&](int32_t bus) {
        const auto& output = from.settings.output;
        if (output.kind == PnStripOutput::Bus && output.index == bus)
            return true;
        for (const auto& send : from.settings.sends) {
            if (send.bus == bus)
                return true;
        }
        // A bus strip passes its bus on to the strips that have this bus as their input.
        return from.type() == kPnBusStrip && from.index() == bus;
    };
    // Without the comparison, a bus strip would lead to itself through the last condition above.
    if (to.type() == kPnBusStrip)
        return &from != &to && leadsToBus(to.index());
    const auto& input = to.settings.input;
    switch (input.kind) {
    case PnStripInput::Bus: return to.hearsSource() && leadsToBus(input.index);
    case PnStripInput::Instrument: return to.hearsSource() && input.index == from.instance;
    default: return false;
    }
}

using Line = std::vector<const Strip*>;

// Adds everything that `isNext` finds from the strips that are there.
template <typename IsNext>
Line follow(Line found, const Strips& strips, IsNext isNext)
{
    std::set<const Strip*> seen(found.begin(), found.end());
    // Goes by index because `found` grows meanwhile, which would invalidate iterators. Added
    // strips get their turn later, and `seen` ends loops in the routing.
    for (size_t i = 0; i < found.size(); ++i) {
        for (const auto& [instance, strip] : strips) {
            if (isNext(*found[i], *strip) && seen.insert(strip.get()).second)
                found.push_back(strip.get());
        }
    }
    return found;
}

}  // namespace

std::set<int32_t> silencedBySolo(const Strips& strips)
{
    Line soloed;
    for (const auto& [instance, strip] : strips) {
        if (strip->live.values().isSoloed)
            soloed.push_back(strip.get());
    }
    std::set<int32_t> silenced;
    if (soloed.empty())
        return silenced;
    for (const auto& [instance, strip] : strips) {
        if (strip->isSource() && strip->type() != kPnTunerStrip)
            silenced.insert(instance);
    }
    const auto isAfter = [](const Strip& at, const Strip& next) { return leadsTo(at, next); };
    const auto isBefore = [](const Strip& at, const Strip& next) { return leadsTo(next, at); };
    // Each direction starts from the soloed strips alone. Otherwise, a soloed track would also
    // bring back the other tracks on its bus.
    for (const auto& line : { follow(soloed, strips, isAfter), follow(soloed, strips, isBefore) }) {
        for (const Strip* strip : line)
            silenced.erase(strip->instance);
    }
    return silenced;
}

}  // namespace pelion
