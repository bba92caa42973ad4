// The loops that all sound of the sampler passes through. Each voice is read by itself; then eight voices lie side by
// side, frame after frame, one number for each.
#pragma once

#include <array>
#include <cstdint>

#include "frameworks/KxDSP/Eight.h"
#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

// How a voice reads its sample: frames `stride` floats apart, a place among them as a 32.32 fixed-point number, and the
// way from one place to the next, which may change by a little each time.
struct ReadCourse {
    const float* left;  // the frame before place 0
    const float* right;
    Long stride;
    int64_t place;
    int64_t step;
    int64_t stepChange;
};

}  // namespace kxaudioengine
// Makes sound by a curve through three frames. Answers the place that it comes to. `right` is null when only one
// channel is wanted.
int64_t resample(float* left, float* right, Long count, const ReadCourse& course);

// Lays eight voices side by side.
void interleave(Eight* sound, const std::array<const float*, kNumLanes>& voices, Long count);

inline namespace kxaudioengine {

// Gains on their way: after every frame they move on by `step`.
struct GainCourse {
    Eight gain;
    Eight step;
};

}  // namespace kxaudioengine
void applyGains(Eight* sound, Long count, const GainCourse& course);
void mixWithGains(Eight* mix, const Eight* sound, Long count, const GainCourse& course);

inline namespace kxaudioengine {

// The same for the left and the right channel of different outputs at once.
struct MixPair {
    Eight* left;
    Eight* right;
};

struct SoundPair {
    const Eight* left;
    const Eight* right;
};

struct GainPair {
    GainCourse left;
    GainCourse right;
};

}  // namespace kxaudioengine
// `isFirst`: nothing is in the mix yet, whatever its memory holds.
void mixPair(const MixPair& mix, const SoundPair& sound, Long count, const GainPair& gains, bool isFirst);

// The same for a sampler that has no other voices: their sums go right to its outputs.
void sumPair(float* left, float* right, const SoundPair& sound, Long count, const GainPair& gains);
// And for one that has only one voice.
void takeVoice(float* left, float* right, int voice, const SoundPair& sound, Long count, const GainPair& gains);

// The sum of eight voices.
void sumVoices(float* sum, const Eight* mix, Long count);
