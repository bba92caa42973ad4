// The engine as the mixer for ReWire devices (see ReWireKit.h). There is one mixer per process. The channels of all
// devices are numbered consecutively; each is an instrument stream. Devices are numbered from 0; for invalid numbers
// functions return null, 0 or false. Main thread only, unless noted.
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
// The names are valid until ReWireUpdateMIDIInfos is called or the mixer is closed.
const char* GetReWireDeviceName(Long device);
const char* GetReWireMidiBusName(Long device, Long bus);
const char* GetReWireMidiChaName(Long device, Long bus, Long channel);
bool ReWireOpenPanel(Long device);
bool ReWireIsPanelRunning(Long device);
// If all devices agree, closes them and returns 1; otherwise alerts the user and leaves them open.
int ReWireCanQuit();

// ---- For the engine

// Returns the number of channels. Calls can be nested.
Long OpenReWire(Long blockFrames);
void CloseReWire();
// Only while the engine is not processing.
void ResetReWireMIDIQueues();
// Returns 15 if no device has this channel.
Long GetReWireDeviceOfChannel(Long channel);
// Empty if no device has this channel.
const char* GetReWireChannelName(Long channel, bool* isStereo = nullptr);
// Processes one block: sends MIDI and transport data, and forwards the devices' requests to the host. `bufferOf`
// returns the buffer of a channel, or null; channels that a device does not deliver are cleared. Real-time thread.
void DriveReWireDevices(Long position, Long frames, Long sampleRate, const std::function<float*(Long)>& bufferOf);

// True if an incompatible old version of that device is installed; the mixer must then not be opened.
bool MelodyneReWireDeviceIsOld();

// ---- Offered: Corvina does not call these ----

// Updates the names of devices that have reported a change.
void ReWireUpdateMIDIInfos();
// Queues an event for the device; drops it if 511 are pending. Real-time safe, but only one thread at a time.
void MDReWire2MIDIInput(const MidiRegion* event, uint8_t device, uint8_t bus);
// Writes the first two channels of each device, and returns the number of bytes.
Long GetRewireMainChannels(uint8_t* channels);
// Call this pair before and after restarting the engine, to keep the mixer open. Returns false if it is not open.
bool RetainReWire();
bool ReleaseReWire();
