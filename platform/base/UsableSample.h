// The loudest sample that can be sound. Whatever is louder is damaged data, such as a flipped bit in a float file: it
// would ring on in reverbs and filters at full level.
#pragma once

#include <cmath>

constexpr float kLoudestSample = 1000;  // +60 dB above full scale

// Returns the sample, or 0 if it is damaged or NaN.
template <typename Float>
Float usableSample(Float sample)
{
    return std::abs(sample) <= Float(kLoudestSample) ? sample : Float(0);
}
