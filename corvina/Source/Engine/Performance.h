// What the MIDI thread plays while a node is current. Built by the process thread, then immutable.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/midi/CEv.h"
#include "platform/midi/WsMIDIPortReference.h"

class WsChannelEngine;
class WsFolderEngine;
class WsHardwareSetup;
class WsNodeEngine;
namespace mapping {
class Table;
}

inline namespace performance_engine {

// An input: a port, and a channel from 1 to 16. As a filter it may stand for all ports, and for any channel with 0.
struct MIDIInput {
    WsMIDIPortReference port;
    int32_t channel = 0;

    // The input of messages that mappings send to the parts of a keyboard; index -1 means all keyboards. No real port
    // is involved.
    static constexpr int32_t allParts = -100;
    static MIDIInput forKeyboard(int32_t index, int32_t channel)
    {
        return {{WsMIDIPortReference::Internal, allParts - 1 - std::clamp(index, -1, INT16_MAX)}, channel};
    }
    // The input of notes that mappings play on a strip or instrument itself, past the parts.
    static MIDIInput pastParts() { return {{WsMIDIPortReference::Internal, allParts + 1}, 1}; }
    bool isFromMapping() const { return port.type == WsMIDIPortReference::Internal && port.index <= allParts; }

    bool includes(const MIDIInput& input) const
    {
        return (port == input.port || port == WsMIDIPortReference::all()) && (channel == 0 || channel == input.channel);
    }
    bool operator==(const MIDIInput&) const = default;
};

// Where a part sounds: a strip of the concert's project, or an external instrument. The channel matters for strips,
// too.
struct PartDestination {
    int32_t strip = -1;                                      // see WsChannelEngine::instID
    WsMIDIPortReference port = WsMIDIPortReference::none();  // of an external instrument
    int32_t channel = 1;                                     // 1 to 16

    bool exists() const { return strip >= 0 || (port != WsMIDIPortReference::none() && channel > 0); }
    bool operator==(const PartDestination&) const = default;
};

// Connects a keyboard to a channel. There is one part for each effective layer, and for each entry of a multitimbral
// one.
struct Part {
    MIDIInput keyboard;
    int32_t keyboardIndex = 0;
    bool hears(const MIDIInput& input) const
    {
        if (!input.isFromMapping())
            return keyboard.includes(input);
        return input.port.index == MIDIInput::allParts || input == MIDIInput::forKeyboard(keyboardIndex, input.channel);
    }

    // Changes of the channel's filters and controller transform apply at once, without a new Performance.
    std::shared_ptr<const WsChannelEngine> channel;
    int32_t multitimbralChannel = 0;  // 0: a strip gets the channel of the keyboard, an external instrument its own
    PartDestination destination(int32_t inputChannel) const;

    // The played velocity for each incoming one (0: silent), and for each key an offset that is added to it.
    static constexpr int8_t silentKey = -128;
    std::array<uint8_t, 128> velocities {};
    std::array<int8_t, 128> keyOffsets {};
    int32_t transposition = 0;  // in semitones, added to that of the keyboard

    // 0 if the key is silent.
    int32_t velocityOfNote(int32_t key, int32_t velocity) const;
};

// An external instrument in play, and the program that it is set to.
struct OutsideInstrument {
    uint32_t channelNumber = 0;  // see WsChannelEngine::number
    PartDestination destination;
    int32_t program = -1;    // -1: none
    int32_t connection = 0;  // an instrument that was switched off and on again has forgotten its program

    bool operator==(const OutsideInstrument&) const = default;
};

// A port to which instruments are connected, and how often it has come online.
struct OutsidePort {
    WsMIDIPortReference port;
    int32_t connection = 0;
};

// What a screen control keeps for an external instrument.
struct OutsideValue {
    PartDestination destination;
    CEv event;
};
inline bool isBank(const CEv& event)
{
    return event.isController(midi::BankSelect) || event.isController(midi::BankSelectLSB);
}
inline bool choosesSound(const CEv& event) { return isBank(event) || event.kind() == midi::ProgramChange; }
// An instrument takes its bank with the next program, which resets all other values. So messages that set it up are
// sent in this order.
inline int setupOrder(const CEv& event) { return isBank(event) ? 0 : event.kind() == midi::ProgramChange ? 1 : 2; }
// How many values a new patch sends to external instruments; all further ones are left out. A stranger's concert can
// have thousands, and a MIDI cable takes a thousand messages a second.
constexpr size_t mostOutsideValues = 1024;

struct Performance {
    std::vector<MIDIInput> keyboards;
    std::vector<Part> parts;
    std::shared_ptr<const mapping::Table> mappings;  // may be null
    // The port whose MIDI clock the concert follows, and the channels whose external instruments receive the concert's
    // clock. They are online: what was unplugged has to wait for its bar, like an instrument of another patch.
    WsMIDIPortReference clockPort = WsMIDIPortReference::none();
    std::vector<std::shared_ptr<const WsChannelEngine>> clockedChannels;
    std::vector<OutsideInstrument> outsideInstruments;  // that are online
    std::vector<OutsidePort> outsidePorts;              // the same, also those that only other patches use
    std::vector<OutsideValue> outsideValues;            // in their setupOrder()
    // Its mappings send the values of the new patch by themselves.
    bool restoresValues = false;
    // Program changes that come in here select patches.
    MIDIInput programChanges {WsMIDIPortReference::none(), 0};
    // Patch changes wait until all keys and the sustain pedal are released.
    bool defersPatchChange = false;
};

}  // namespace performance_engine

// All arguments may be null. Without keyboards in the layout, every input plays the first keyboard, so that a concert
// sounds before it has a layout.
std::unique_ptr<Performance> makePerformance(
    const WsNodeEngine* node, const WsFolderEngine* concert, const WsHardwareSetup* setup);

// The inputs of the layout's keyboards, by their numbers. Not real-time safe.
std::vector<MIDIInput> keyboardInputs(const WsHardwareSetup* setup);
