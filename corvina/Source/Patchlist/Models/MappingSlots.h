// The slots of a screen control on a node, as the user sees them: each holds a mapping or is empty.
//
// Positions count slots from 0; one past the end stands for a new slot behind the others.
#pragma once

#include <QHash>
#include <QList>
#include <QMap>
#include <memory>
#include <optional>

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/model/values/Key.h"

using WsMappings = QList<std::shared_ptr<WsMapping>>;
using WsMappingsByIdentity = QHash<Key, WsMappings>;
// The mappings of each screen control by their indexes. Null stands for no mapping.
using WsMappingsByIndex = QHash<Key, QMap<qsizetype, std::shared_ptr<WsMapping>>>;

class MappingSlots {
public:
    using Positions = QList<qsizetype>;

    // Without positions, the screen control never had an empty slot, and removing a mapping also removes its slot.
    explicit MappingSlots(const WsMappings& mappings = {}, const std::optional<Positions>& emptySlots = {});

    const WsMappings& all() const { return m_slots; }  // null for an empty one
    WsMappings mappings() const;
    std::optional<Positions> emptySlots() const;
    // Null for an empty slot, and past the end.
    std::shared_ptr<WsMapping> mappingAt(qsizetype slot) const { return m_slots.value(slot); }
    bool hasEqualMapping(const WsMapping& mapping) const;

    // Fills the slot, and replaces what is in it.
    void set(qsizetype slot, const std::shared_ptr<WsMapping>& mapping);
    // Fills the slot if it is empty, or else inserts a new one before it.
    void insert(qsizetype slot, const std::shared_ptr<WsMapping>& mapping);
    void addEmpty(qsizetype slot);
    void makeEmpty(qsizetype slot);
    // Removing a mapping leaves an empty slot, if the screen control has ever had one. Removing an empty slot deletes
    // it, except the first.
    void remove(qsizetype slot);
    // Deletes the slot with its contents.
    void take(qsizetype slot);
    void move(qsizetype from, qsizetype to);
    // A screen control cannot have the same mapping twice.
    void removeRepeatedMappings();

    // True if the same mapping objects are in the same slots.
    friend bool operator==(const MappingSlots&, const MappingSlots&) = default;

private:
    bool contains(qsizetype slot) const { return slot >= 0 && slot < m_slots.size(); }

    WsMappings m_slots;
    bool m_keepsEmptySlots = false;
};
