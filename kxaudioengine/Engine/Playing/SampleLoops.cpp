/*
 * Measures, mixes and shapes blocks of samples in plain loops. The gain loops treat constant and
 * ramped gains separately, so a constant gain needs no calculation per frame.
 */
#include "kxaudioengine/Engine/Playing/SampleLoops.h"

#include <algorithm>
#include <bit>
#include <cmath>

float peakOf(const float* samples, Long frames)
{
    // Without the sign bit, floats have the same order as their bits as integers, whose maximum the compiler can
    // vectorise.
    int32_t peak = 0;
    for (Long i = 0; i < frames; ++i)
        peak = std::max(peak, std::bit_cast<int32_t>(samples[i]) & INT32_MAX);
    return std::bit_cast<float>(peak);
}

void add(float* __restrict to, const float* __restrict from, Long frames, GainRamp gain)
{
    if (gain.step != 0) {
        // Using i + 1 makes the last frame reach the ramp's end value, where the next block can
        // begin.
        for (Long i = 0; i < frames; ++i)
            to[i] += from[i] * gain.at(i + 1);
    } else {
        for (Long i = 0; i < frames; ++i)
            to[i] += from[i] * gain.from;
    }
}

void scale(float* samples, Long frames, GainRamp gain)
{
    if (gain.isUnity())
        return;
    if (gain.step != 0) {
        for (Long i = 0; i < frames; ++i)
            samples[i] *= gain.at(i + 1);
    } else {
        for (Long i = 0; i < frames; ++i)
            samples[i] *= gain.from;
    }
}

void saturate(float* samples, Long frames, float limit)
{
    for (Long i = 0; i < frames; ++i) {
        const float level = std::abs(samples[i]);
        const float excess = std::max(level - limit, 0.0F);
        // The excess is squeezed towards half the limit. With a limit of 1, a level of 2 gives 1 +
        // 1 / 3 = 1.33. The sign is kept.
        samples[i] = std::copysign(std::min(level, limit) + excess / (1 + 2 * excess / limit), samples[i]);
    }
}

float subtractMean(float* samples, Long frames, float mean, float step, bool isFollowing)
{
    for (Long i = 0; i < frames; ++i) {
        // The mean moves first: with step 0.1 and mean 0, a sample of 1 makes the mean 0.1 and
        // becomes 0.9.
        mean += step * ((isFollowing ? samples[i] : 0.0F) - mean);
        samples[i] -= mean;
    }
    return mean;
}

void setMean(float* to, const float* first, const float* second, Long frames)
{
    for (Long i = 0; i < frames; ++i)
        to[i] = (first[i] + second[i]) * 0.5F;
}
