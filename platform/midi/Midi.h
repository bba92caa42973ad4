// Constants of MIDI 1.0: status bytes and controller numbers. The enums convert to integers, as these are the bytes
// that ports and files use.
//
//     send(midi::statusOf(midi::ControlChange, channelIndex), midi::Sustain, 0);
#pragma once

#include <cstdint>

namespace midi {

// For channel messages: the status byte of the first channel.
enum Kind : uint8_t {
    NoteOff = 0x80,
    NoteOn = 0x90,
    KeyPressure = 0xA0,
    ControlChange = 0xB0,
    ProgramChange = 0xC0,
    ChannelPressure = 0xD0,
    PitchBend = 0xE0,

    SysEx = 0xF0,
    QuarterFrame = 0xF1,
    SongPosition = 0xF2,
    SongSelect = 0xF3,
    TuneRequest = 0xF6,
    EndOfSysEx = 0xF7,

    // Real-time messages, which may occur within other messages.
    Clock = 0xF8,
    Start = 0xFA,
    Continue = 0xFB,
    Stop = 0xFC,
    ActiveSensing = 0xFE,
    Reset = 0xFF,

    // The program's internal events, which are never sent to a port.
    EngineCommand = 0x00,  // from the host to an instrument, such as killVoices
    SetParameter = 0x50,   // sets a value of a strip or plug-in
};

enum Controller : uint8_t {
    BankSelect = 0,
    Modulation = 1,
    Breath = 2,
    Foot = 4,
    Volume = 7,
    Pan = 10,
    Expression = 11,
    BankSelectLSB = 32,
    Sustain = 64,
    Portamento = 65,
    Sostenuto = 66,
    SoftPedal = 67,
    Legato = 68,
    Hold2 = 69,
    VelocityExtension = 88,  // comes before the note that it belongs to
    DataIncrement = 96,
    DataDecrement = 97,

    // Channel mode messages. AllNotesOff and those with higher numbers also end all notes.
    AllSoundOff = 120,
    ResetAllControllers = 121,
    LocalControl = 122,
    AllNotesOff = 123,
};

constexpr int channelCount = 16;
constexpr int keyCount = 128;
constexpr uint8_t highestValue = 127;
// Centre of pan and of the pitch wheel's high byte; a pedal is down from this value on.
constexpr uint8_t middleValue = 64;
// The first data byte of the EngineCommand that ends all voices at once.
constexpr uint8_t killVoices = 126;

constexpr bool isStatus(uint8_t byte) { return byte >= NoteOff; }
constexpr bool isChannelStatus(uint8_t status) { return status >= NoteOff && status < SysEx; }
constexpr bool isRealTime(uint8_t status) { return status >= Clock; }
constexpr uint8_t dataByte(int32_t number) { return number & 0x7F; }

constexpr Kind kindOf(uint8_t status) { return Kind(status < SysEx ? status & 0xF0 : status); }
// Channel indexes are 0 to 15, as in status bytes. The user interface and CEv::channel() count from 1.
constexpr int channelIndexOf(uint8_t status) { return status & 0x0F; }
constexpr uint8_t statusOf(Kind kind, int channelIndex) { return uint8_t(kind | (channelIndex & 0x0F)); }

constexpr bool isPedal(int32_t controller) { return controller >= Sustain && controller <= Hold2; }
// Controllers without a value of their own: each message moves another parameter by one step.
constexpr bool isStep(int32_t controller) { return controller == DataIncrement || controller == DataDecrement; }
constexpr bool isModeMessage(int32_t controller) { return controller >= AllSoundOff; }
constexpr bool endsNotes(int32_t controller) { return controller == AllSoundOff || controller >= AllNotesOff; }

// Drum triggers may send no note-offs, so nothing ever releases their hits. They press keys that are down so many times
// without a note-off between: two keyboards that share a channel can press a key twice, but not a third time.
constexpr int32_t repeatsOfTrigger = 2;

}  // namespace midi
