// The loops that all sound passes through. The compiler turns them into vector code. From any thread; buffers that are
// given side by side never overlap.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

// A gain on its way: frame i gets from + (i + 1) * step.
struct GainRamp {
    float from = 1.0F;
    float step = 0.0F;
    float at(Long frames) const { return from + float(frames) * step; }
};

// The largest absolute value. One that is no number counts as the largest of all.
float peakOf(const float* samples, Long frames);

void add(float* to, const float* from, Long frames, float gain = 1.0F);
void add(float* to, const float* from, Long frames, GainRamp ramp);
void scale(float* samples, Long frames, float gain);
void scale(float* samples, Long frames, GainRamp ramp);
