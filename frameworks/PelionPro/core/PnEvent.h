// Volumes as events and strips carry them: a fader's 7-bit position in the top byte, from 0 for silence to 0x7F000000,
// with the original level at 0x5A000000. Pure functions, for any thread.
#pragma once

#include <cstdint>

constexpr int32_t kPnVolumeMax = 0x7F000000;
constexpr int32_t kPnVolumeUnity = 0x5A000000;

// The level in dB, from -144 for silence to about +6, and back. Fader positions come back exactly, and a level outside
// the fader's range gives its nearer end.
float PnEvent_AutomationVolumeToDb(int32_t volume);
int32_t PnEvent_AutomationDbToVolume(float dB);

// The 234 places, from 0 to 233, through which a fader moves by one pixel each. 165 is the original level.
int32_t PnEvent_Volume233ToAutomation(int32_t position);
int32_t PnEvent_AutomationToVolume233(int32_t volume);
