// The zones of a keyboard in the order of their layers, and the rows that they are stacked in: zones that share keys
// cannot share a row. On the calculate thread.
#pragma once

#include <memory>
#include <vector>

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBKeyZone.h"

class WsPKBZoneCoordinator {
public:
    using Layers = QList<std::shared_ptr<WsKeyboardLayer>>;
    using Zones = std::vector<std::unique_ptr<WsPKBKeyZone>>;

    explicit WsPKBZoneCoordinator(WsPKBPlugin& keyboard) : m_keyboardPlugin(keyboard) {}

    const Zones& keyZoneArray() const { return m_keyZoneArray; }
    // Makes one zone for each layer. Zones whose layers have kept their order are reused, with their notes and fades.
    void matchZones(const Layers& layers);
    void clearKeyZones() { matchZones({}); }

    // Fits the zones to the board and stacks them: each takes the lowest row that is free over its keys.
    void calculateLevels(int startKey, int endKey);
    // The height of each row if all rows are to fit into `space`, and the offset of a zone's row. `zone` is an index.
    float heightWithSpace(float space) const;
    float offsetForKeyZoneWithSpace(size_t zone, float space) const;

private:
    WsPKBPlugin& m_keyboardPlugin;
    Zones m_keyZoneArray;
    std::vector<int> m_labelBarLevels;  // the row of each zone
    int m_levelCounter = 0;
};
