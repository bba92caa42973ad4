/*
 * Works out on which keys each layer sounds, using copies so that the caller's layers keep their
 * ranges. Levels are taken from the outermost inwards: each one first cuts or erases the zones
 * gathered so far and only then adds its own, so layers of the same level do not cut each other.
 * When the zones are final, grow() shares the free keys between neighbours and hands both ranges
 * to the copies.
 */
#include "corvina/Source/Engine/EffectiveLayers.h"

#include <algorithm>
#include <bitset>
#include <vector>

#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

namespace {

constexpr int lastKey = 127;
using Keys = std::bitset<lastKey + 1>;

struct Zone {
    std::shared_ptr<WsKeyboardLayer> layer;
    int low;
    int high;
};
using Zones = std::vector<Zone>;

// With 40-50 cut out, a zone 30-60 keeps 30-39 and a zone 45-60 keeps 51-60. A zone 42-48 becomes
// 51-48, which is empty and is erased at the end.
void cutOut(Zones& zones, int low, int high)
{
    for (auto& zone : zones) {
        if (zone.high < low || zone.low > high)
            continue;
        if (zone.low < low)
            zone.high = low - 1;
        else
            zone.low = high + 1;
    }
    std::erase_if(zones, [](const Zone& zone) { return zone.low > zone.high; });
}

// Zones must lie within 0 to 127, as set() throws beyond that.
Keys keysOf(const Zones& zones)
{
    Keys keys;
    for (const auto& zone : zones)
        for (int key = zone.low; key <= zone.high; ++key)
            keys.set(size_t(key));
    return keys;
}

// How many keys the layers below a gap extend into it, and those above it.
struct Growth {
    int up = 0;
    int down = 0;
};

Growth growthInto(int gap, int wantedUp, int wantedDown)
{
    if (wantedUp + wantedDown <= gap)
        return {wantedUp, wantedDown};
    // Each side gets half, and what one side does not want goes to the other. In a gap of 5,
    // wishes of 4 and 4 give 3 and 2; wishes of 1 and 9 give 1 and 4. The bounds are in order
    // because the wishes exceed the gap here.
    const int up = std::clamp((gap + 1) / 2, gap - wantedDown, wantedUp);
    return {up, gap - up};
}

// Calls `take` with the first and the last key of each gap between the used keys.
template <typename Take>
void eachGap(const Keys& used, Take take)
{
    for (int key = 0; key <= lastKey; ++key) {
        if (used[size_t(key)])
            continue;
        const int first = key;
        while (key < lastKey && !used[size_t(key) + 1])
            ++key;
        take(first, key);
    }
}

void grow(const Zones& zones)
{
    // A zone can have a gap at both ends, so both growths are collected before its copy is placed
    // once.
    std::vector<Growth> growths(zones.size());
    eachGap(keysOf(zones), [&](int first, int last) {
        Growth wanted;
        for (const auto& [layer, low, high] : zones) {
            if (high == first - 1)
                wanted.up = std::max(wanted.up, layer->highNoteSmart());
            if (low == last + 1)
                wanted.down = std::max(wanted.down, layer->lowNoteSmart());
        }
        const auto growth = growthInto(last - first + 1, wanted.up, wanted.down);
        for (size_t i = 0; i < zones.size(); ++i) {
            if (zones[i].high == first - 1)
                growths[i].up = std::min(growth.up, zones[i].layer->highNoteSmart());
            if (zones[i].low == last + 1)
                growths[i].down = std::min(growth.down, zones[i].layer->lowNoteSmart());
        }
    });
    for (size_t i = 0; i < zones.size(); ++i) {
        const auto& [layer, low, high] = zones[i];
        const auto [up, down] = growths[i];
        // The last argument is a first key and a length: 40-59 with 3 down and 2 up gives {37,
        // 25}, which is 37 to 61.
        layer->placeCopy(low, high, {low - down, high + up - (low - down) + 1});
    }
}

}  // namespace

WsKeyboardLayers effectiveLayers(const QList<WsKeyboardLayers>& levels)
{
    Zones zones;
    for (const auto& layers : levels) {
        Zones own;
        for (const auto& layer : layers) {
            const auto copy = std::make_shared<WsKeyboardLayer>(*layer);
            own.push_back({copy, copy->lowNote(), copy->highNote()});
        }
        std::ranges::stable_sort(
            own, [](const Zone& a, const Zone& b) { return a.layer->compareUsingNoteRange(*b.layer) < 0; });
        for (const auto& zone : own) {
            if (zone.layer->overridesParentsKeyZone())
                cutOut(zones, zone.low, zone.high);
            // Without the test for null, a layer that has no channel would erase the outer layers
            // that have none either.
            if (const auto channel = zone.layer->channelEngine())
                std::erase_if(zones, [&](const Zone& other) { return other.layer->channelEngine() == channel; });
        }
        zones.insert(zones.end(), own.begin(), own.end());
    }
    grow(zones);
    WsKeyboardLayers copies;
    for (const auto& zone : zones)
        copies.append(zone.layer);
    return copies;
}

QString unusedKeyRanges(const WsKeyboardLayers& layers)
{
    Zones zones;
    for (const auto& layer : layers)
        zones.push_back({layer, layer->lowNote(), layer->highNote()});
    QStringList ranges;
    eachGap(keysOf(zones), [&](int first, int last) {
        ranges.append(first == last ? QString::number(first) : QStringLiteral("%1-%2").arg(first).arg(last));
    });
    return ranges.join(", ");
}
