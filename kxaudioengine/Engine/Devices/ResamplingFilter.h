// A low-pass filter that finds the sound between the samples, for SRConvert: a windowed sinc function. What the
// output's rate cannot carry is at least 85 dB softer; up to 20 kHz (at 44100 Hz) the sound is unchanged.
#pragma once

#include <vector>

#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

class ResamplingFilter {
public:
    static constexpr Long kMostTaps = 280;

    // Returns a filter that lives as long as the program. `ratio` is the input rate divided by the output rate. Filters
    // are shared by similar ratios. The first call for a ratio takes some milliseconds; after it, calls are real-time
    // safe.
    static const ResamplingFilter& forRatio(double ratio);

    // `samples` are taps() input samples. `place` is from 0, at the one with the index center(), to 1, at the next one.
    float at(const float* samples, double place) const;
    Long taps() const { return m_taps; }
    Long center() const { return m_taps / 2 - 1; }

private:
    explicit ResamplingFilter(double ratio);

    Long m_taps;
    std::vector<float> m_weights;  // taps() for each of the places 0, 1/256, ... 1
};

}  // namespace kxaudioengine
