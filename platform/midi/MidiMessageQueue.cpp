/*
 * A ring buffer of records, each a header followed by its message and padded to keep the next
 * header aligned. The producer only advances m_added and the consumer only m_taken; their
 * difference is the space in use. A record never wraps around the end.
 */
#include "platform/midi/MidiMessageQueue.h"

#include <algorithm>
#include <new>

MidiMessageQueue::MidiMessageQueue(size_t capacity)
    : m_capacity((capacity + unit - 1) / unit * unit), m_room(std::make_unique_for_overwrite<std::byte[]>(m_capacity))
{
}

bool MidiMessageQueue::tryAdd(std::span<const uint8_t> bytes, Label label)
{
    const size_t size = sizeOf(bytes.size());
    size_t place = m_added.load(std::memory_order_relaxed);
    const size_t toEnd = m_capacity - place % m_capacity;
    // The skipped rest needs room too: with 24 bytes left before the end, a record of 48 bytes
    // takes 72.
    const size_t gap = size > toEnd ? toEnd : 0;
    const size_t used = place - m_taken.load(std::memory_order_acquire);
    if (size + gap > m_capacity - used)
        return false;
    // What is too short for a header is passed over without one.
    if (gap >= sizeof(Header))
        new (&headerAt(place)) Header {.isGap = true};
    place += gap;
    auto* header = new (&headerAt(place)) Header {.label = label, .length = uint32_t(bytes.size())};
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(header + 1));
    // Publishes gap and record together, so the consumer never finds a gap without a message after
    // it.
    m_added.store(place + size, std::memory_order_release);
    return true;
}

size_t MidiMessageQueue::placeOfFront(size_t taken) const
{
    const size_t toEnd = m_capacity - taken % m_capacity;
    // The size is tested first because a header read there would reach beyond the buffer.
    return toEnd < sizeof(Header) || headerAt(taken).isGap ? taken + toEnd : taken;
}

std::optional<MidiMessageQueue::Message> MidiMessageQueue::front() const
{
    const size_t taken = m_taken.load(std::memory_order_relaxed);
    if (taken == m_added.load(std::memory_order_acquire))
        return {};
    const auto& header = headerAt(placeOfFront(taken));
    return Message {{reinterpret_cast<const uint8_t*>(&header + 1), header.length}, header.label};
}

// Requires a message in the queue; this is not checked.
void MidiMessageQueue::pop()
{
    const size_t place = placeOfFront(m_taken.load(std::memory_order_relaxed));
    m_taken.store(place + sizeOf(headerAt(place).length), std::memory_order_release);
}
