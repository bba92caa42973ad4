// The loudest samples that can be sound. Whatever is louder is damaged data, such as a flipped bit in a float file: it
// would ring on in reverbs and filters at full level.
#pragma once

#include <cmath>

constexpr float kLoudestSample = 1000;  // between plug-ins: 60 dB above full scale
constexpr float kLoudestStored = 16;    // in files: +24 dB, as some have integers that were never scaled to floats

// Returns the sample of a file, or 0 if it is damaged or NaN.
template <typename Float>
Float usableSample(Float sample)
{
    return std::abs(sample) <= Float(kLoudestStored) ? sample : Float(0);
}
