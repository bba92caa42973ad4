#include "kxaudioengine/Sampler/Instrument/ZoneMatrix.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/UniqueNumber.h"

namespace {

constexpr double kPercent = 0.01;

struct Gains {
    double left;
    double right;
    // Applies a pan from -100 to 100 by attenuating the opposite side.
    void pan(int pan)
    {
        if (pan > 0)
            left *= (100 - pan) * kPercent;
        else
            right *= (100 + pan) * kPercent;
    }
};

Gains gainsAt(int key, const SamplerZone& zone, const SamplerGroup* group)
{
    const int range = std::max(zone.keyHigh - zone.keyLow, 1);
    const double keyScale = double(range - (key - zone.keyLow)) * zone.volumeKeyScale / range;
    const double level = std::pow(10.0, (zone.volume + (group ? group->volume : 0) + keyScale) * 0.05);
    Gains gains { level, level };

    const bool isGroupStereo = !group || group->output < kNumStereoOutputs;
    const bool hasOwnOutput = zone.flags & kZoneOwnOutput;
    if (hasOwnOutput ? zone.output < kNumStereoOutputs : isGroupStereo)
        gains.pan(zone.pan);
    if (group && isGroupStereo && !hasOwnOutput)
        gains.pan(group->pan);
    return gains;
}

double rateAt(int key, const SamplerZone& zone, int sampleRate)
{
    const int semitones = (zone.flags & kZonePitchOff ? 0 : key - zone.rootKey) + zone.coarseTune;
    return sampleRate * std::exp2((semitones * 100 + zone.fineTune) / 1200.0);
}

}  // namespace

GracePeriod& ZoneMatrix::players()
{
    static GracePeriod players;
    return players;
}

ZoneMatrix::ZoneMatrix(const CSamplerInst& instrument) : number(uniqueNumber())
{
    const auto groups = addGroups(instrument);
    std::array<std::vector<Entry>, kNumKeys> keys;
    m_zones.reserve(instrument.all<CSamplerZone>().size());
    for (const auto& zone : instrument.all<CSamplerZone>()) {
        if (zone.isDeleted() || !zone.file || !zone.file->audio())
            continue;
        const auto found = groups.find(zone.livingGroup());
        const auto* group = found != groups.end() ? found->second : nullptr;
        m_zones.push_back({ zone.data, group, zone.file->audio(), zone.reference, zone.file->data.speakers });
        for (int key = std::max<int>(zone.data.keyLow, 0); key <= zone.data.keyHigh; ++key) {
            auto& entries = keys[size_t(key)];
            if ((group && (key < group->data.keyLow || key > group->data.keyHigh)) || entries.size() == kMostZones)
                continue;
            const auto gains = gainsAt(key, zone.data, group ? &group->data : nullptr);
            const double rate = rateAt(key, zone.data, zone.file->data.sampleRate);
            entries.push_back({ &m_zones.back(), float(gains.left), float(gains.right), float(rate),
                                float(rate * std::exp2(zone.data.loopTune / 1200.0)) });
            numKeyReleaseEntries += group && group->data.trigger == kTriggerKeyRelease;
            numNeverEntries += group && group->data.trigger == kTriggerNever;
        }
    }
    for (int key = 0; key < kNumKeys; ++key) {
        m_first[size_t(key)] = m_entries.size();
        m_entries.insert(m_entries.end(), keys[size_t(key)].begin(), keys[size_t(key)].end());
        m_entries.emplace_back();
    }
}

ZoneMatrix::GroupMap ZoneMatrix::addGroups(const CSamplerInst& instrument)
{
    GroupMap added;
    m_groups.reserve(instrument.all<CSamplerGroup>().size());
    for (const auto& group : instrument.all<CSamplerGroup>()) {
        if (group.isDeleted())
            continue;
        m_groups.push_back({ .data = group.data, .selectMask = group.selectMask });
        added[&group] = &m_groups.back();
        numValueGroups += bool(group.selectMask & 1U << kSelectByValue);
        numChainGroups += bool(group.selectMask & 1U << kSelectByChain);
    }
    linkChains(instrument, added);
    return added;
}

// Sets the predecessor of each group in a round-robin chain; that of the first group is the last one. The last group
// has the first turn, or in a closed ring the first group of the instrument.
void ZoneMatrix::linkChains(const CSamplerInst& instrument, const GroupMap& groups)
{
    std::unordered_map<const Group*, Group*> next;
    for (const auto& group : instrument.all<CSamplerGroup>()) {
        const auto own = groups.find(&group);
        const auto linked = groups.find(group.linked);
        if (own == groups.end() || linked == groups.end() || !(group.selectMask & 1U << kSelectByChain))
            continue;
        next[own->second] = linked->second;
        linked->second->previous = own->second;
        own->second->isChainActive = own == linked;
    }
    std::unordered_map<const Group*, const Group*> ends;  // the last group of each group's chain
    for (auto& group : m_groups) {
        if (!next.contains(&group))
            continue;
        std::vector<Group*> chain;  // up to a group that is known
        for (Group* at = &group; at && ends.emplace(at, nullptr).second;) {
            chain.push_back(at);
            const auto following = next.find(at);
            at = following != next.end() ? following->second : nullptr;
        }
        if (chain.empty())
            continue;
        const auto following = next.find(chain.back());
        const auto* known = following != next.end() ? ends[following->second] : nullptr;
        const auto* last = known ? known : chain.back();
        for (const auto* each : chain)
            ends[each] = last;
        if (!group.previous)
            group.previous = last;
        const bool isRing = following != next.end() && !known;
        const auto ring = isRing ? std::ranges::find(chain, following->second) : chain.end();
        if (isRing && std::none_of(ring, chain.end(), [](const Group* each) { return bool(each->isChainActive); }))
            (*std::min_element(ring, chain.end()))->isChainActive = true;
    }
}

const ZoneMatrix::Entry* ZoneMatrix::continuationOf(int key, Long zoneReference, const SampleAudio* audio) const
{
    for (const auto* entry = entries(key); entry->zone; ++entry) {
        if (entry->zone->reference == zoneReference && entry->zone->audio.get() == audio)
            return entry;
    }
    return nullptr;
}
