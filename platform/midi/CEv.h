// One MIDI event, or one internal event of the program, as passed between real-time threads. Plain data.
//
//     if (event.isController(midi::Sustain) && event.value7() >= midi::middleValue)
//         send(event.onChannel(2));
#pragma once

#include <cstdint>

#include "platform/midi/Midi.h"

struct CEv {
    uint8_t status = 0;
    int8_t flag = 0;
    int32_t data1 = 0;  // the first data byte; internal events use all 32 bits
    // The second data byte, or the only one of program changes and channel pressure, in bits 24 to 30. Pitch bend uses
    // bits 17 to 30.
    int32_t value = 0;
    int32_t sequence = 0;  // events are numbered in order of creation
    uint32_t sysExLength = 0;
    const uint8_t* sysEx = nullptr;  // not owned
    uint32_t frame = 0;              // offset in the current period; 0: as soon as possible

    constexpr midi::Kind kind() const { return midi::kindOf(status); }
    constexpr bool isChannelMessage() const { return midi::isChannelStatus(status); }
    constexpr bool isInternal() const { return !midi::isStatus(status); }
    // From 1 to 16.
    constexpr int32_t channel() const { return midi::channelIndexOf(status) + 1; }
    constexpr CEv onChannel(int32_t channel) const
    {
        CEv event = *this;
        event.status = midi::statusOf(kind(), channel - 1);
        return event;
    }

    // A note-on without velocity is a note-off.
    constexpr bool isNoteOn() const { return kind() == midi::NoteOn && value != 0; }
    constexpr bool isNoteOff() const { return kind() == midi::NoteOff || (kind() == midi::NoteOn && value == 0); }
    constexpr bool isController(int32_t number) const { return kind() == midi::ControlChange && data1 == number; }

    // Velocity, controller value, pressure or program (0 to 127), and pitch bend (0 to 16383).
    constexpr uint8_t value7() const { return midi::dataByte(value >> 24); }
    constexpr int32_t value14() const { return value >> 17; }
    constexpr void setValue7(int32_t number) { value = fromValue7(number); }
    static constexpr int32_t fromValue7(int32_t number) { return midi::dataByte(number) << 24; }
};
