// The audio input and output devices. Main thread only.
//
// Input and output drivers are numbered separately from 0. The numbers are valid until devices are added or removed.
#pragma once

#include <optional>
#include <string>

#include "kxaudioengine/Engine/Devices/DriverNotifications.h"
#include "platform/audio/AudioEvents.h"

// Posted without a sender when the CPU is overloaded: three overloads within ten seconds.
inline constexpr NotificationName<> audioEngineResetNotification {"Audio Engine Reset Notification"};

constexpr int kPnDriverNone = -2;
constexpr int kPnDriverOfSystem = -1;  // the system's default device
constexpr int kPnDriverAsBefore = -3;  // the last chosen one, even if it is currently replaced by another

int PnAudioGetNumDrivers(AudioSide side);
// The device of a driver; 0: no such driver. Several drivers can belong to one device.
AudioDeviceId PnAudioGetDeviceID(int driver, AudioSide side);
// Whether the driver only mirrors another one and should be hidden. Always false on this platform.
bool PnAudioIsReflectorDriver(int driver, AudioSide side);
// The driver's name in settings, and its display name.
std::optional<std::string> PnAudioGetDriverName(int driver, AudioSide side);
std::optional<std::string> PnAudioGetDriverNameCF(int driver, AudioSide side);

struct PnActiveDriver {
    int driver = -1;  // negative: none
    int next = -1;    // the same, or the user's choice that takes effect once the sound server responds
    bool followsSystem = false;
};
PnActiveDriver PnAudioGetActiveDriver(AudioSide side);

// Plays on with these drivers (or kPnDriver constants), if they belong to the same sound server. Otherwise the engine
// restarts: strips keep their settings.
void PnAudioSetActiveDrivers(int input, int output);
// Call it when the name of this driver is stored as the user's choice. The name then stands for the same device, even
// if an equal one has it later.
void PnAudioRememberDriver(int driver, AudioSide side);
// See PnStartup. Takes effect with the next PnAudioSetActiveDrivers.
void PnAudioSetLatency(int32_t latencyStep, bool hasSafetyBuffer);
// Lets the next PnAudioSetActiveDrivers() change the buffer size even if the audio server shares it with other
// programs. Call it only when the user asks for it.
void PnAudioRequestLatency();
// The current buffer size in frames if it is shared with other programs; 0 if the latency setting determines it.
int PnAudioGetSharedBuffer();
// The latency in milliseconds that the device would have with blocks of `frames` frames.
float PnAudioCalcCoreAudioLatency(int frames, bool isRoundtrip);

// Sample rates in Hz. The setter returns the rate that the device has actually accepted.
double PnAudioSetSampleRate(double rate);
double PnAudioGetSampleRate();
// The device's rates; 0 past the last one.
double PnAudioGetSupportedSampleRate(int index);

// True if the outputs have been silent for two seconds.
bool PnAudioIsSilent();

// The device's channels.
int PnAudioGetNumOutputs();
int PnAudioGetNumInputs();
// The last pair of an odd number of outputs, such as a single speaker, plays both sides on one.
int PnAudioGetNumOutputPairs();
