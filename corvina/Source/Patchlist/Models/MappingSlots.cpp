/*
 * Merges the mappings of a screen control and the positions of its empty slots into one list, in
 * which null is an empty slot. mappings() and emptySlots() split that list again into the two
 * parts that the constructor takes. For a position outside the list, set appends, while take, move
 * and makeEmpty do nothing. Once m_keepsEmptySlots is true, no edit clears it, and remove then
 * leaves a gap where a mapping was.
 */
#include "corvina/Source/Patchlist/Models/MappingSlots.h"

#include <algorithm>

MappingSlots::MappingSlots(const WsMappings& mappings, const std::optional<Positions>& emptySlots)
    : m_slots(mappings), m_keepsEmptySlots(emptySlots.has_value())
{
    // Positions refer to the finished list, so they must come in ascending order, as emptySlots()
    // gives them: A and B with the positions 0 and 2 become empty, A, empty, B.
    for (const auto slot : emptySlots.value_or(Positions()))
        m_slots.insert(std::clamp<qsizetype>(slot, 0, m_slots.size()), nullptr);
}

WsMappings MappingSlots::mappings() const
{
    auto mappings = m_slots;
    mappings.removeAll(nullptr);
    return mappings;
}

std::optional<MappingSlots::Positions> MappingSlots::emptySlots() const
{
    if (!m_keepsEmptySlots)
        return std::nullopt;
    Positions positions;
    for (qsizetype slot = 0; slot < m_slots.size(); ++slot)
        if (!m_slots[slot])
            positions.append(slot);
    return positions;
}

bool MappingSlots::hasEqualMapping(const WsMapping& mapping) const
{
    return std::ranges::any_of(m_slots, [&](const auto& other) { return other && other->isEqual(mapping); });
}

void MappingSlots::set(qsizetype slot, const std::shared_ptr<WsMapping>& mapping)
{
    if (contains(slot))
        m_slots[slot] = mapping;
    else
        m_slots.append(mapping);
}

void MappingSlots::insert(qsizetype slot, const std::shared_ptr<WsMapping>& mapping)
{
    if (contains(slot) && m_slots[slot])
        m_slots.insert(slot, mapping);
    else
        set(slot, mapping);
}

void MappingSlots::addEmpty(qsizetype slot)
{
    m_keepsEmptySlots = true;
    if (m_slots.isEmpty())
        m_slots.append(nullptr);  // the empty slot that was visible so far
    m_slots.insert(std::clamp<qsizetype>(slot, 0, m_slots.size()), nullptr);
}

void MappingSlots::makeEmpty(qsizetype slot)
{
    if (!mappingAt(slot))
        return;
    m_keepsEmptySlots = true;
    m_slots[slot] = nullptr;
}

void MappingSlots::remove(qsizetype slot)
{
    if (mappingAt(slot) && m_keepsEmptySlots)
        m_slots[slot] = nullptr;
    else if (mappingAt(slot) || slot > 0)
        take(slot);
}

void MappingSlots::take(qsizetype slot)
{
    if (contains(slot))
        m_slots.removeAt(slot);
}

void MappingSlots::move(qsizetype from, qsizetype to)
{
    if (contains(from))
        m_slots.move(from, std::clamp<qsizetype>(to, 0, m_slots.size() - 1));
}

void MappingSlots::removeRepeatedMappings()
{
    WsMappings kept;
    for (const auto& mapping : std::as_const(m_slots)) {
        // Null never counts as the same, so empty slots all stay. Of equal mappings the first
        // stays, and the later ones go with their slots.
        const auto isSame = [&](const auto& other) { return mapping && other && other->isEqual(*mapping); };
        if (std::ranges::none_of(kept, isSame))
            kept.append(mapping);
    }
    m_slots = kept;
}
