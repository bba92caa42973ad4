// Events for strips, and the volumes that they carry. Everything here is for any thread.
#pragma once

#include <cstdint>

#include "pelionpro/core/PnTypes.h"

struct CEv;

// Plays an event on a strip, at its frame of the next buffer: notes, controllers, pitch bend, pressure and programs on
// instruments. Controllers 7, 10 and 11 move volume, pan and expression on every strip; 120 ends all notes within 4 ms.
// midi::SetParameter sets a value, as PnStripSetParam does: `slot`, data1 its index, and the value. Never waits,
// allocates or locks, but for a thread's first call: make that one for no document.
void PnSendCorvinaEvent(PNDOCUMENT document, int32_t instance, const CEv& event, int32_t slot = -1);

// Gives a strip the expression that it had before controller 11 moved it.
void PnRestoreExpression(PNDOCUMENT document, int32_t instance);

// ---- Volumes: a fader's 7-bit position in the top byte, from 0 for silence to 0x7F000000, with the original level at
// 0x5A000000.

constexpr int32_t kPnVolumeMax = 0x7F000000;
constexpr int32_t kPnVolumeUnity = 0x5A000000;

// The level in dB, from -144 for silence to about +6, and back. Fader positions come back exactly, and a level outside
// the fader's range gives its nearer end.
float PnEvent_AutomationVolumeToDb(int32_t volume);
int32_t PnEvent_AutomationDbToVolume(float dB);

// The 234 places, from 0 to 233, through which a fader moves by one pixel each. 165 is the original level.
int32_t PnEvent_Volume233ToAutomation(int32_t position);
int32_t PnEvent_AutomationToVolume233(int32_t volume);
