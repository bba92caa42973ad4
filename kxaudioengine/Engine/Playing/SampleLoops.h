// Basic sample loops, written so that the compiler vectorises them. Thread-safe. Buffers that are passed together must
// not overlap, unless noted.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

inline constexpr float kMinus3dB = 0.7079458F;

// A constant or ramped gain: frame i is multiplied by from + (i + 1) * step.
struct GainRamp {
    float from = 1.0F;
    float step = 0.0F;
    float at(Long frames) const { return from + float(frames) * step; }
    bool isUnity() const { return from == 1 && step == 0; }
    bool isSilence() const { return from == 0 && step == 0; }
};

}  // namespace kxaudioengine

// Returns the largest absolute value. NaN counts as the largest possible value.
float peakOf(const float* samples, Long frames);

void add(float* to, const float* from, Long frames, GainRamp gain = {});
void scale(float* samples, Long frames, GainRamp gain);
// Changes only samples above `limit`: those approach one and a half times this level, however loud they are.
void saturate(float* samples, Long frames, float limit);
// Subtracts the mean, which follows the samples if `isFollowing`, and fades to 0 if not. `step` is its share of each
// sample. Returns the mean at the end, for the next call.
float subtractMean(float* samples, Long frames, float mean, float step, bool isFollowing);
// `to` may be the same as `first` or `second`.
void setMean(float* to, const float* first, const float* second, Long frames);
