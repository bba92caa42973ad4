// What the tunings are made of.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "pelionpro/core/Tuning/PnTuning.h"

namespace pelion {

using Cents = std::array<float, 128>;  // by key

// The tuning with all values in their range; none when its mode or table is unknown.
std::optional<PnTuning> validTuning(PnTuning tuning);
// Of a valid tuning.
Cents centsOf(const PnTuning& tuning);

// Tunes a chord anew: `classes` has a bit for each key of the octave that sounds, from C on. The offsets of the others
// stay, as they may still ring. On a thread that plays.
void tuneChord(std::array<float, 12>& offsets, uint32_t classes, int32_t depth, bool withSevenths);

}  // namespace pelion
