// Events and the MIDI messages that they stand for. From any thread, the playing ones too.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "platform/midi/CEv.h"

// The event of a message of up to three bytes, with the next number in sequence. Bytes that the message lacks do not
// count.
CEv eventFromMessage(uint8_t status, uint8_t first = 0, uint8_t second = 0);
// The same for a whole message. The event of a system exclusive one refers to these bytes.
CEv eventFromMessage(std::span<const uint8_t> message);

// The bytes of an event: its own when it is a system exclusive message, else those written to `room`. Empty for an
// internal event of the program.
std::span<const uint8_t> messageFromEvent(const CEv& event, std::array<uint8_t, 3>& room);

// Finds the events in what one port sends, where a status may hold for several messages and real-time bytes may stand
// in the middle of others.
//
//     for (const uint8_t byte : packet.bytes)
//         if (const auto event = parser.add(byte))
//             play(*event);
class MidiParser {
public:
    // A system exclusive message of more bytes is left out.
    static constexpr size_t longestSysEx = 1 << 20;

    // Not on a thread that plays.
    MidiParser();

    // The event that `byte` completes. The bytes of a system exclusive message stay until the next call.
    std::optional<CEv> add(uint8_t byte);

private:
    std::optional<CEv> addToSysEx(uint8_t byte);

    uint8_t m_status = 0;  // 0: data bytes mean nothing
    std::optional<uint8_t> m_first;
    std::unique_ptr<uint8_t[]> m_sysEx;  // takes memory only as far as it was ever used
    size_t m_sysExLength = 0;
};
