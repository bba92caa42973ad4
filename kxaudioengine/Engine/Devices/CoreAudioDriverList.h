// The audio devices that the host offers its user, and the ones that were chosen. A device that both plays and hears is
// one entry, and so are an output and an input that belong together. With kFeatureSeparateInputDevice there are two
// lists, one for each side; without it, every question is about the outputs.
//
// Host's thread. The lists are empty until the first scan, and a scan ends all entries before it.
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
    bool isSameDevice = false;  // input and output are one device, or parts of one
    bool can44100 = false;
    bool isIPC = false;         // leads to another program; only for kFeatureDSPHost32
    eApogeeDeviceID apogeeModel {};
    uint32_t transport = 0;     // a four-character code, or 0; 'bltn' is part of the machine
};

}  // namespace kxaudioengine

// A device name that stands for whatever the system prefers.
constexpr const char* kSystemDefaultDevice = "System Default";

// Looks for devices. Answers the number of entries for outputs.
int ScanCoreAudioDrivers();

// The same, and finds anew which entries the host has chosen. Answers the first one with a device that was not there
// before, or null.
const CoreAudioDriverInfo* RescanCoreAudioDrivers();
// The entries that the host has chosen, as of the last rescan or change of device; -1 for none.
extern int gCoreAudio;
extern int gCoreAudio2;  // the input

// The entry of that name, which may be kSystemDefaultDevice; without a name the first one that is part of the machine.
// -1 when there is none.
int FindCoreAudioDriver(const char* name, AudioSide side);

// Null for an index without an entry; the others then answer "---", nothing and 0.
const CoreAudioDriverInfo* GetCoreAudioDriverInfo(int index, AudioSide side);
std::string GetCoreAudioDriverName(int index, AudioSide side);
// What to show for the entry on this side.
std::optional<std::string> CFGetCoreAudioDriverName(int index, AudioSide side);
AudioDeviceId GetCoreAudioDriverAudioDeviceID(int index, AudioSide side);
inline AudioDeviceId DriverDeviceID(int index, AudioSide side) { return GetCoreAudioDriverAudioDeviceID(index, side); }
// True for all entries: the engine converts.
bool CoreAudioCan44100(int index, AudioSide side);

// The user's choice, kept in the settings. No name takes it away.
std::optional<std::string> GetCurrentCoreAudioDeviceNameFromUserDefaults(AudioSide side);
void SetCurrentCoreAudioDeviceNameFromUserDefaults(const std::optional<std::string>& name, AudioSide side);
void SetCurrentCoreAudioAudioDeviceIDFromUserDefaults(AudioDeviceId device, AudioSide side);
