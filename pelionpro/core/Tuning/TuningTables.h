// Calculates tunings.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "pelionpro/core/Tuning/PnTuning.h"

namespace pelion {

using Cents = std::array<float, 128>;  // by key

// Returns the tuning with all values clamped to their ranges; nullopt if its mode or table is unknown.
std::optional<PnTuning> validTuning(PnTuning tuning);
// Returns the cents of each key for a valid tuning.
Cents centsOf(const PnTuning& tuning);

// Retunes the current chord. `classes` has one bit for each sounding pitch class, starting with C. Offsets of other
// classes are kept, as their notes may still be fading out. Real-time safe.
void tuneChord(std::array<float, 12>& offsets, uint32_t classes, int32_t depth, bool withSevenths);

}  // namespace pelion
