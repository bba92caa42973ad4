// Converts between CEv events and MIDI messages. Real-time safe, except for creating a MidiParser.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "platform/midi/CEv.h"

// Creates the event for a message of up to three bytes and gives it the next sequence number. Surplus data bytes are
// ignored.
CEv eventFromMessage(uint8_t status, uint8_t first = 0, uint8_t second = 0);
// Creates the event for a complete message. A system exclusive event points to these bytes and does not own them.
CEv eventFromMessage(std::span<const uint8_t> message);

// Returns the bytes of an event: a system exclusive event's own, otherwise those written to `room`. Empty for internal
// events of the program.
std::span<const uint8_t> messageFromEvent(const CEv& event, std::array<uint8_t, 3>& room);

// Parses the byte stream of one port, including running status and real-time bytes within other messages.
//
//     for (const uint8_t byte : packet.bytes)
//         if (const auto event = parser.add(byte))
//             play(*event);
class MidiParser {
public:
    // Longer system exclusive messages are dropped.
    static constexpr size_t longestSysEx = 1 << 20;

    // Allocates, so not real-time safe.
    MidiParser();

    // Returns the event that `byte` completes, if any. The bytes of a system exclusive event are valid until the next
    // call.
    std::optional<CEv> add(uint8_t byte);

private:
    std::optional<CEv> addToSysEx(uint8_t byte);

    uint8_t m_status = 0;  // running status; 0: data bytes are ignored
    std::optional<uint8_t> m_first;
    std::unique_ptr<uint8_t[]> m_sysEx;  // the system only provides the pages that have been written
    size_t m_sysExLength = 0;
};
