// Pitch detection.
#pragma once

#include <span>

namespace pelion {

// How many seconds of sound pitchOf() needs.
inline constexpr double kPitchSeconds = 0.15;

// Returns the frequency in Hz, from 27 to 4300 (the range of a piano), with an error below one cent; 0 for silence,
// noise and chords. Tolerates strong overtones and a missing fundamental. So a fifth is taken for the tone whose second
// and third harmonics it has.
double pitchOf(std::span<const float> samples, double rate);

}  // namespace pelion
