// Computes the engine's levels from a strip's fader. Pure, thread-safe functions.
#pragma once

#include <cstdint>

#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace pelion {

struct Fader {
    int32_t volume = kPnVolumeUnity;
    int32_t pan = 64;
    int32_t expression = 127;  // 127 if the instrument handles expression itself
    int32_t panLaw = 0;        // PnPanLaw
    bool isMuted = false;
};

// Gains of both sides as the engine wants them: it squares them, and reads values below 128 as 7-bit, so these never
// occur.
struct SideLevels {
    int32_t left = 0;
    int32_t right = 0;
    friend bool operator==(const SideLevels&, const SideLevels&) = default;
};

SideLevels outputLevels(const Fader& fader);
// The engine's sends are pre-fader, so for post-fader modes these levels include the fader.
SideLevels sendLevels(const Fader& fader, int32_t sendVolume, PnSend::Mode mode);

}  // namespace pelion
