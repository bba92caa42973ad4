// The loops that all sound of the sampler passes through. Eight voices lie side by side: frame after frame, one number
// for each.
#pragma once

#include <cstdint>

#include "frameworks/KxDSP/Eight.h"
#include "kxaudioengine/Engine/EngineTypes.h"

// Where a voice reads: frames `stride` floats apart, a place among them as a 32.32 fixed-point number, and the way from
// one place to the next, which may change by a little each time.
struct ReadCourse {
    const float* frames;  // the one before place 0
    Long stride;
    int64_t place;
    int64_t step;
    int64_t stepChange;
};
// Makes one voice of eight sound, by a curve through three frames. Answers the place that it comes to.
int64_t resample(Eight* sound, int voice, Long count, const ReadCourse& course);

// Gains on their way: after every frame they move on by `step`.
struct GainCourse {
    Eight gain {};
    Eight step {};
};
void applyGains(Eight* sound, Long count, const GainCourse& course);
void mixWithGains(Eight* mix, const Eight* sound, Long count, const GainCourse& course);

// The sum of eight voices.
void sumVoices(float* sum, const Eight* mix, Long count);
