// Display name of a MIDI port on the JACK server, the same for all bridges that make MIDI hardware available there.
#pragma once

#include <string>

struct JackPeer;

struct MidiPortName {
    std::string name;
    std::string model;  // the device or program that the port belongs to; may be empty

    bool operator==(const MidiPortName&) const = default;
};

MidiPortName midiPortName(const JackPeer& peer);
