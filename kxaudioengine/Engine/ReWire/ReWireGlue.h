// The engine as the mixer for ReWire devices (see ReWireKit.h). There is one mixer in the process. The channels of all
// devices are numbered through, and each is an instrument stream. Devices are numbered from 0; a number that no device
// has gives null, 0 or false. Main thread, unless a function says otherwise.
#pragma once

#include <functional>

#include "kxaudioengine/Engine/EngineTypes.h"

struct MidiRegion;

inline namespace kxaudioengine {
class ReWireDevice;
}  // namespace kxaudioengine

// ---- For the host

// Null while the device is closed.
ReWireDevice* GetReWireDeviceHandle(Long device);
// The names stay valid until ReWireUpdateMIDIInfos or the mixer's end.
const char* GetReWireDeviceName(Long device);
const char* GetReWireMidiBusName(Long device, Long bus);
const char* GetReWireMidiChaName(Long device, Long bus, Long channel);
// Reads anew the names of the devices that have reported a change.
void ReWireUpdateMIDIInfos();
bool ReWireOpenPanel(Long device);
bool ReWireIsPanelRunning(Long device);
// Queues an event for the device; dropped when 511 wait. From one thread at a time, which may be one that plays.
void MDReWire2MIDIInput(const MidiRegion* event, uint8_t device, uint8_t bus);
// Writes the first two channels of each device, and returns how many bytes that are.
Long GetRewireMainChannels(uint8_t* channels);
// As a pair around an engine's restart, they keep the mixer open. False when it is not open.
bool RetainReWire();
bool ReleaseReWire();
// Closes the devices and returns 1 if all agree; otherwise tells the user and leaves them open.
int ReWireCanQuit();

// ---- For the engine

// Returns the number of channels. Calls nest.
Long OpenReWire(Long blockFrames);
void CloseReWire();
// While nothing plays.
void ResetReWireMIDIQueues();
// 15 for a channel that no device has.
Long GetReWireDeviceOfChannel(Long channel);
// Empty for such a channel.
const char* GetReWireChannelName(Long channel, bool* isStereo = nullptr);
// Plays one block: sends MIDI and the transport, and passes the devices' requests to the host. `bufferOf` gives room
// for a channel's frames, or null; what a device does not deliver is cleared. Real-time thread.
void DriveReWireDevices(Long position, Long frames, Long sampleRate, const std::function<float*(Long)>& bufferOf);

// A version of that device is installed with which the mixer must not be opened.
bool MelodyneReWireDeviceIsOld();
