// What the MIDI thread plays by while a node is current. The process thread makes it, and nobody changes it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/midi/WsMIDIPortReference.h"

class WsChannelEngine;
class WsFolderEngine;
class WsHardwareSetup;
class WsNodeEngine;
namespace mapping {
class Table;
}

inline namespace performance_engine {

// Where events come in: a port, and a channel from 1 to 16. As a filter it may be all ports, and 0 for any channel.
struct MIDIInput {
    WsMIDIPortReference port;
    int32_t channel = 0;

    // For what mappings send to the parts of the keyboard with that number, or with -1 to all: no port stands behind
    // it.
    static constexpr int32_t allParts = -100;
    static MIDIInput forKeyboard(int32_t index, int32_t channel)
    {
        return {{WsMIDIPortReference::Internal, allParts - 1 - std::clamp(index, -1, INT16_MAX)}, channel};
    }
    bool isFromMapping() const { return port.type == WsMIDIPortReference::Internal && port.index <= allParts; }

    bool includes(const MIDIInput& input) const
    {
        return (port == input.port || port == WsMIDIPortReference::all()) && (channel == 0 || channel == input.channel);
    }
    bool operator==(const MIDIInput&) const = default;
};

// Where a part sounds: in a strip of the concert's project, or outside. Strips get the messages of a channel, too.
struct PartDestination {
    int32_t strip = -1;                                      // see WsChannelEngine::instID
    WsMIDIPortReference port = WsMIDIPortReference::none();  // of an external instrument
    int32_t channel = 1;                                     // 1 to 16

    bool exists() const { return strip >= 0 || (port != WsMIDIPortReference::none() && channel > 0); }
    bool operator==(const PartDestination&) const = default;
};

// A keyboard's way to a channel: one for each effective layer, and for each entry of a multitimbral one.
struct Part {
    MIDIInput keyboard;
    int32_t keyboardIndex = 0;
    bool hears(const MIDIInput& input) const
    {
        if (!input.isFromMapping())
            return keyboard.includes(input);
        return input.port.index == MIDIInput::allParts || input == MIDIInput::forKeyboard(keyboardIndex, input.channel);
    }

    // Its filters and its controller transform hold at once, without a new performance.
    std::shared_ptr<const WsChannelEngine> channel;
    int32_t multitimbralChannel = 0;  // 0: a strip gets the channel of the keyboard, an external instrument its own
    PartDestination destination(int32_t inputChannel) const;

    // How a key sounds: how strongly, by the velocity that comes in (0: not at all), and what is added to that by key.
    static constexpr int8_t silentKey = -128;
    std::array<uint8_t, 128> velocities {};
    std::array<int8_t, 128> keyOffsets {};
    int32_t transposition = 0;  // in semitones; that of the keyboard comes on top

    // 0 when the key does not sound.
    int32_t velocityOfNote(int32_t key, int32_t velocity) const;
};

// What an external instrument is set to while it is in play.
struct OutsideProgram {
    uint32_t channelNumber = 0;  // see WsChannelEngine::number
    PartDestination destination;
    int32_t program = 0;

    bool operator==(const OutsideProgram&) const = default;
};

struct Performance {
    std::vector<MIDIInput> keyboards;
    std::vector<Part> parts;
    std::shared_ptr<const mapping::Table> mappings;  // may be null
    // Where the concert follows MIDI clock from, and the channels whose external instruments get the concert's.
    WsMIDIPortReference clockPort = WsMIDIPortReference::none();
    std::vector<std::shared_ptr<const WsChannelEngine>> clockedChannels;
    std::vector<OutsideProgram> outsidePrograms;  // of instruments that are online
    // Program changes that come in here select patches.
    MIDIInput programChanges {WsMIDIPortReference::none(), 0};
    // The node stays while keys or the sustain pedal are held.
    bool defersPatchChange = false;
};

}  // namespace performance_engine

// Any of the arguments may be null. In a layout without keyboards all inputs play the first one, so that a concert
// sounds before its layout has been made.
std::unique_ptr<Performance> makePerformance(
    const WsNodeEngine* node, const WsFolderEngine* concert, const WsHardwareSetup* setup);
