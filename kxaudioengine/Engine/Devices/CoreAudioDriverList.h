// The list of audio devices that the user can choose from, and the chosen ones. A device with both inputs and outputs
// is one entry, and so is a matching pair of an output and an input device. With kFeatureSeparateInputDevice there are
// separate lists for inputs and outputs; without it, all functions use the list of outputs.
//
// Host thread only. The lists are empty until the first scan. Each scan invalidates all previous entries.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "platform/audio/AudioEvents.h"

inline namespace kxaudioengine {

struct CoreAudioDriverInfo {
    std::string name;        // of the input device, if the entry has one
    std::string outputName;  // of the output device, if the entry has one
    AudioDeviceId outputDevice = 0;
    AudioDeviceId inputDevice = 0;
    bool isSameDevice = false;  // input and output belong to the same device
    bool can44100 = false;
    bool isIPC = false;         // virtual device that connects to another program; only for kFeatureDSPHost32
    eApogeeDeviceID apogeeModel {};
    uint32_t transport = 0;     // a four-character code, or 0; 'bltn': built-in
};

}  // namespace kxaudioengine

// The device name that stands for the system's default device.
constexpr const char* kSystemDefaultDevice = "System Default";

// Scans for devices. Returns the number of output entries.
int ScanCoreAudioDrivers();

// Scans again and updates the chosen entries. Returns the first entry with a new device, or null.
const CoreAudioDriverInfo* RescanCoreAudioDrivers();
// Indices of the chosen entries after the last rescan or device change; -1: none.
extern int gCoreAudio;
extern int gCoreAudio2;  // the input

// Finds an entry by name, which may be kSystemDefaultDevice, or one that the same device has had before; null finds the
// first built-in device. Returns -1 if there is none.
int FindCoreAudioDriver(const char* name, AudioSide side);

// Call it for an entry that the user has chosen: its name stands for this device from now on, also if another one has
// the name later.
void RememberCoreAudioDriver(int index, AudioSide side);

// Returns null for an invalid index; the functions below then return "---", nullopt or 0.
const CoreAudioDriverInfo* GetCoreAudioDriverInfo(int index, AudioSide side);
std::string GetCoreAudioDriverName(int index, AudioSide side);
// The display name of the entry.
std::optional<std::string> CFGetCoreAudioDriverName(int index, AudioSide side);
AudioDeviceId GetCoreAudioDriverAudioDeviceID(int index, AudioSide side);

// The user's choice, stored in the settings. An empty name removes it.
void SetCurrentCoreAudioDeviceNameFromUserDefaults(const std::optional<std::string>& name, AudioSide side);
void SetCurrentCoreAudioAudioDeviceIDFromUserDefaults(AudioDeviceId device, AudioSide side);

// ---- Offered: Corvina does not call these ----

// Always true, as the engine converts sample rates.
bool CoreAudioCan44100(int index, AudioSide side);
inline AudioDeviceId DriverDeviceID(int index, AudioSide side) { return GetCoreAudioDriverAudioDeviceID(index, side); }
std::optional<std::string> GetCurrentCoreAudioDeviceNameFromUserDefaults(AudioSide side);
