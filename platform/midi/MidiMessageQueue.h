// Single-producer, single-consumer queue of complete MIDI messages, including system exclusive ones. Real-time safe on
// both sides.
//
//     queue.tryAdd(bytes, {.time = packet.time});                       // one thread
//     for (; const auto message = queue.front(); queue.pop())           // the other
//         play(message->bytes);
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

class MidiMessageQueue {
public:
    // User data of a message; the queue does not interpret it.
    struct Label {
        uint64_t time = 0;
        int32_t number = 0;
    };
    struct Message {
        std::span<const uint8_t> bytes;  // valid until pop()
        Label label;
    };

    // Holds about `capacity` bytes; a message can have at most half of that. The constructor is not real-time safe.
    explicit MidiMessageQueue(size_t capacity);

    // Returns false if there is no room.
    [[nodiscard]] bool tryAdd(std::span<const uint8_t> bytes, Label label);

    // Returns the oldest message, if any, without removing it.
    std::optional<Message> front() const;
    // Removes the oldest message.
    void pop();

private:
    struct Header {
        Label label;
        uint32_t length = 0;
        bool isGap = false;  // the rest of the buffer up to its end is unused
    };
    static constexpr size_t unit = alignof(Header);
    static size_t sizeOf(size_t length) { return sizeof(Header) + (length + unit - 1) / unit * unit; }
    // Index of the oldest message, after skipping a gap.
    size_t placeOfFront(size_t taken) const;
    Header& headerAt(size_t place) const { return *reinterpret_cast<Header*>(m_room.get() + place % m_capacity); }

    const size_t m_capacity;
    const std::unique_ptr<std::byte[]> m_room;
    // Total bytes added so far; the index in the ring buffer is this modulo its size.
    alignas(64) std::atomic<size_t> m_added = 0;
    alignas(64) std::atomic<size_t> m_taken = 0;
};
