// Tells MIDI devices of the same name apart, in every run of the program and on every sound server.
#pragma once

#include <string>

struct JackPeer;

struct MidiDeviceId {
    std::string serialNumber;  // many devices have none, or that of all their kind
    // The USB socket ("usb-0000:00:14.0-2"), or the place of a built-in device. If the system does not tell, the number
    // of the ALSA client, which depends on the order in which devices were switched on. Empty for programs.
    std::string location;

    bool isEmpty() const { return serialNumber.empty() && location.empty(); }
    bool operator==(const MidiDeviceId&) const = default;
};

// `system` is where the kernel describes devices.
MidiDeviceId midiDeviceId(const JackPeer& peer, const std::string& system = "/sys");
