// The loops that all sound passes through. The compiler turns them into vector code. From any thread; buffers that are
// given side by side never overlap.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

// A gain, or one on its way: frame i gets from + (i + 1) * step.
struct GainRamp {
    float from = 1.0F;
    float step = 0.0F;
    float at(Long frames) const { return from + float(frames) * step; }
    bool isUnity() const { return from == 1 && step == 0; }
    bool isSilence() const { return from == 0 && step == 0; }
};

}  // namespace kxaudioengine

// The largest absolute value. One that is no number counts as the largest of all.
float peakOf(const float* samples, Long frames);

void add(float* to, const float* from, Long frames, GainRamp gain = {});
void scale(float* samples, Long frames, GainRamp gain);
// `to` may be one of the other two.
void setMean(float* to, const float* first, const float* second, Long frames);
