// Which note a sound is.
#pragma once

#include <span>

namespace pelion {

// How many seconds pitchOf() wants to hear.
inline constexpr double kPitchSeconds = 0.15;

// The frequency of the tone, from 27 to 4300 Hz (all keys of a piano), with an error of less than a cent; 0 for
// silence, noise, and what is no single tone. Strong overtones do not matter, nor does a missing fundamental.
double pitchOf(std::span<const float> samples, double rate);

}  // namespace pelion
