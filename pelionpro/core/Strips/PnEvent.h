// Sends events to strips, and converts the volumes in them. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "pelionpro/core/PnTypes.h"

struct CEv;

// Plays an event on a strip, at its frame offset in the next buffer. Notes, controllers, pitch bend, pressure and
// program changes go to instruments. Controllers 7, 10 and 11 set volume, pan and expression of any strip; 120 ends all
// notes within 4 ms. midi::SetParameter sets a value like PnStripSetParam: `slot`, data1 is its index, plus the value.
// Real-time safe, except for the first call on each thread: make that one in advance with a null document.
//
// With `returnsTo`, the event sets a value that a pedal or button holds only for the moment. Until the value is set
// again, the concert is saved with this one.
void PnSendCorvinaEvent(
    PNDOCUMENT document, int32_t instance, const CEv& event, int32_t slot = -1, std::optional<int32_t> returnsTo = {});
// That value while it is held, otherwise nullopt.
std::optional<int32_t> PnHeldValueReturnsTo(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index);

// Removes reverb, echoes and the like from all LV2 effects, within some hundredths of a second. Main thread.
void PnForgetEffectSounds(PNDOCUMENT document);

// Restores the expression that the strip had before controller 11 changed it.
void PnRestoreExpression(PNDOCUMENT document, int32_t instance);
// Returns that expression. 127 if there is no such strip.
int32_t PnOwnExpression(PNDOCUMENT document, int32_t instance);
// Sets the expression to where controller 11 had it when the concert was saved.
void PnReopenExpression(PNDOCUMENT document, int32_t instance, int32_t value);
// Whether it has not changed since.
bool PnHasReopenedExpression(PNDOCUMENT document, int32_t instance);

// The last message of each controller that has shaped the sound of the strip's instrument, such as a drawbar. Pedals,
// wheels and those that set values of the strip itself are left out.
std::vector<CEv> PnStripSoundControllers(PNDOCUMENT document, int32_t instance);

// For a value of a strip, see PnStripParam, that was changed only for the patch that has just ended: the strip goes on
// with it, but is saved with the value to which the next patch will return. Setting the value cancels this.
void PnStripReturnLater(PNDOCUMENT document, int32_t instance, int32_t index, int32_t value);
// Returns these indices and values, and forgets them. The caller sets the values.
std::vector<std::pair<int32_t, int32_t>> PnStripTakeReturns(PNDOCUMENT document, int32_t instance);
// For a value that a patch sets on a strip that it only shares: the strip remembers its own one, with which the concert
// is saved, whatever the patch makes of it. After PnStripEndLoan() it returns to that as after PnStripReturnLater().
// `own`: its own value, if the patch has changed that already.
void PnStripLend(PNDOCUMENT document, int32_t instance, int32_t index, std::optional<int32_t> own = {});
void PnStripEndLoan(PNDOCUMENT document, int32_t instance, int32_t index);
// The value with which the concert is saved. Empty if there is no such strip or value.
std::optional<int32_t> PnStripOwnValue(PNDOCUMENT document, int32_t instance, int32_t index);

// ---- Volumes: a 7-bit fader position in the top byte, from 0 (silence) to 0x7F000000; 0 dB is 0x5A000000.

constexpr int32_t kPnVolumeMax = 0x7F000000;
constexpr int32_t kPnVolumeUnity = 0x5A000000;

// Convert a volume to dB (from -144 for silence to about +6) and back. Fader positions survive the round trip exactly;
// levels outside the fader's range are clamped.
float PnEvent_AutomationVolumeToDb(int32_t volume);
int32_t PnEvent_AutomationDbToVolume(float dB);

// Convert between volumes and the 234 pixel positions of a fader (0 to 233). 165 is 0 dB.
int32_t PnEvent_Volume233ToAutomation(int32_t position);
int32_t PnEvent_AutomationToVolume233(int32_t volume);
