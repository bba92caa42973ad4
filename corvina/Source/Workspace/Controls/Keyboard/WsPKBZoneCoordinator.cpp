/*
 * Keeps one zone per layer and stacks the zones in rows without overlap. matchZones() carries
 * zones over to a new list of layers; calculateLevels() must follow, as it assigns the rows.
 * Heights and offsets are then derived from these rows.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBZoneCoordinator.h"

#include <algorithm>
#include <bitset>

#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"

void WsPKBZoneCoordinator::matchZones(const Layers& layers)
{
    Zones matched(size_t(layers.size()));
    // The search never goes back, so only zones in unchanged order survive. From A, B, C to A, C,
    // D, zones A and C stay, B is torn down and D is new. Equal layers get a zone each.
    auto next = layers.begin();
    for (auto& zone : m_keyZoneArray) {
        const auto layer =
            std::find_if(next, layers.end(), [&](const auto& other) { return other->isEqual(*zone->keyboardLayer()); });
        if (layer == layers.end()) {
            zone->teardown();
            continue;
        }
        zone->setKeyboardLayer(*layer);
        matched[size_t(layer - layers.begin())] = std::move(zone);
        next = layer + 1;
    }
    for (size_t i = 0; i < matched.size(); ++i)
        if (!matched[i])
            matched[i] = std::make_unique<WsPKBKeyZone>(m_keyboardPlugin, layers[qsizetype(i)]);
    m_keyZoneArray = std::move(matched);
}

void WsPKBZoneCoordinator::calculateLevels(int startKey, int endKey)
{
    using Notes = std::bitset<128>;
    std::vector<Notes> levels;
    m_labelBarLevels.clear();
    for (const auto& zone : m_keyZoneArray) {
        zone->setStartKeyAndEndKey(startKey, endKey);
        const auto [lowest, count] = zone->drawRange();
        // Sets `count` bits from `lowest` upwards: 60 and 3 give notes 60 to 62. A count of 0
        // gives an empty set, which fits into any row.
        const Notes notes = ~(~Notes() << size_t(count)) << size_t(lowest);
        // Zones over notes 36 to 59, 48 to 72 and 60 to 96 get rows 0, 1 and 0.
        auto level = std::ranges::find_if(levels, [&](const Notes& taken) { return (taken & notes).none(); });
        if (level == levels.end())
            level = levels.emplace(level);
        *level |= notes;
        m_labelBarLevels.push_back(int(level - levels.begin()));
    }
    m_levelCounter = int(levels.size());
}

float WsPKBZoneCoordinator::heightWithSpace(float space) const
{
    // Without rows there is nothing to divide by, so the standard height applies.
    return m_levelCounter ? std::min(space / float(m_levelCounter), measures::zone::height) : measures::zone::height;
}

float WsPKBZoneCoordinator::offsetForKeyZoneWithSpace(size_t zone, float space) const
{
    constexpr float gap = 0.007F;
    // A zone that has no row yet gets offset 0.
    return zone < m_labelBarLevels.size() ? float(m_labelBarLevels[zone]) * (heightWithSpace(space) + gap) : 0;
}
