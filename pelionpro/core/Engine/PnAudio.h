// The audio devices that play and hear. Main thread.
//
// Drivers are numbered from 0 on each side; the numbers hold until devices come or go.
#pragma once

#include <optional>
#include <string>

#include "kxaudioengine/Engine/Devices/DriverNotifications.h"
#include "platform/audio/AudioEvents.h"

// Posted without a sender when the machine does not keep up: three overloads within ten seconds.
inline constexpr NotificationName<> audioEngineResetNotification {"Audio Engine Reset Notification"};

constexpr int kPnDriverNone = -2;
constexpr int kPnDriverOfSystem = -1;  // the one that the system prefers
constexpr int kPnDriverAsBefore = -3;  // the one that was chosen last, also while another one stands in for it

int PnAudioGetNumDrivers(AudioSide side);
// Several drivers may belong to one device. 0: there is no such driver.
AudioDeviceId PnAudioGetDeviceID(int driver, AudioSide side);
// A driver that only mirrors another one, and is not to be offered. Never here.
bool PnAudioIsReflectorDriver(int driver, AudioSide side);
// The name by which settings know it, and the one to show.
std::optional<std::string> PnAudioGetDriverName(int driver, AudioSide side);
std::optional<std::string> PnAudioGetDriverNameCF(int driver, AudioSide side);

struct PnActiveDriver {
    int driver = -1;  // below 0: none
    bool followsSystem = false;
};
PnActiveDriver PnAudioGetActiveDriver(AudioSide side);

// Starts the engine again on these drivers, which may be kPnDriverNone and so on. Strips and their sound settings
// stay; what sounds ends.
void PnAudioSetActiveDrivers(int input, int output);
// See PnStartup. Takes effect with the next PnAudioSetActiveDrivers.
void PnAudioSetLatency(int32_t latencyStep, bool hasSafetyBuffer);
// Has that ask for the latency also where the buffer is that of other programs, too: only when the user says so.
void PnAudioRequestLatency();
// The frames of the device's present buffer where other programs share it; 0 where the latency alone decides.
int PnAudioGetSharedBuffer();
// What the device would have with blocks of that many frames, in milliseconds.
float PnAudioCalcCoreAudioLatency(int frames, bool isRoundtrip);

// Rates in Hz. Setting answers the rate that the device has taken.
double PnAudioSetSampleRate(double rate);
double PnAudioGetSampleRate();
// The device's rates; 0 past the last one.
double PnAudioGetSupportedSampleRate(int index);

// Nothing has left the outputs for two seconds.
bool PnAudioIsSilent();

// The device's channels.
int PnAudioGetNumOutputs();
int PnAudioGetNumInputs();
