// Whole MIDI messages, system exclusive ones too, on their way from one thread to one other. Neither side locks,
// allocates or waits, so that either may play.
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
    // What goes with a message. Its meaning is the caller's.
    struct Label {
        uint64_t time = 0;
        int32_t number = 0;
    };
    struct Message {
        std::span<const uint8_t> bytes;  // until pop()
        Label label;
    };

    // There is room for about `capacity` bytes, and for no message of more than half of them. Not on a playing thread.
    explicit MidiMessageQueue(size_t capacity);

    // False when there is no room.
    [[nodiscard]] bool tryAdd(std::span<const uint8_t> bytes, Label label);

    // The oldest message.
    std::optional<Message> front() const;
    // Takes that one out.
    void pop();

private:
    struct Header {
        Label label;
        uint32_t length = 0;
        bool isGap = false;  // the rest of the room up to its end is not used
    };
    static constexpr size_t unit = alignof(Header);
    static size_t sizeOf(size_t length) { return sizeof(Header) + (length + unit - 1) / unit * unit; }
    // The place of the oldest message, past a gap.
    size_t placeOfFront(size_t taken) const;
    Header& headerAt(size_t place) const { return *reinterpret_cast<Header*>(m_room.get() + place % m_capacity); }

    const size_t m_capacity;
    const std::unique_ptr<std::byte[]> m_room;
    // Bytes since the beginning: the places go round.
    alignas(64) std::atomic<size_t> m_added = 0;
    alignas(64) std::atomic<size_t> m_taken = 0;
};
