// Recognises MIDI and audio devices by what lasts, in every run of the program and on every sound server. Equal devices
// have the same name, and one device can have several, such as one for each profile of an audio interface.
#pragma once

#include <string>

struct JackPeer;

struct HardwareId {
    std::string serialNumber;  // many devices have none, or that of all their kind
    // The USB socket ("usb-0000:00:14.0-2"), or the place of a built-in device. If the system does not tell, the number
    // of the ALSA client, which depends on the order in which devices were switched on, or the name of the sound card.
    // Empty for programs.
    std::string location;

    bool isEmpty() const { return serialNumber.empty() && location.empty(); }
    // Whether this is the same device, which may stand in another socket, if both are of one model.
    bool isSameAs(const HardwareId& other) const;
    bool operator==(const HardwareId&) const = default;
};

// `system` is where the kernel describes devices.
HardwareId hardwareId(const JackPeer& peer, const std::string& system = "/sys");
// Whether a bridge has made this port for a program, though it may call the port physical.
bool isPortOfProgram(const JackPeer& peer);
// The numbers of the maker and the model of a USB device, "1235:8210", or empty.
std::string hardwareModel(const JackPeer& peer, const std::string& system = "/sys");
