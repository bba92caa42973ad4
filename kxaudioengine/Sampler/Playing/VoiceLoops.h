// The sampler's inner loops. Each voice is resampled separately; then eight voices are interleaved and processed in
// parallel.
#pragma once

#include <array>
#include <cstdint>

#include "frameworks/KxDSP/Eight.h"
#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

// How a voice reads its sample: source frames (`stride` floats apart), position as a 32.32 fixed-point number, and
// step, which can change by a constant amount per output frame.
struct ReadCourse {
    const float* left;  // points to the frame before position 0
    const float* right;
    Long stride;
    int64_t place;
    int64_t step;
    int64_t stepChange;
};

}  // namespace kxaudioengine
// Resamples with quadratic interpolation over three frames. Returns the new position. `right` is null for mono.
int64_t resample(float* left, float* right, Long count, const ReadCourse& course);

// Interleaves eight voices.
void interleave(Eight* sound, const std::array<const float*, kNumLanes>& voices, Long count);

inline namespace kxaudioengine {

// Ramped gains: `step` is added after every frame.
struct GainCourse {
    Eight gain;
    Eight step;
};

}  // namespace kxaudioengine
void applyGains(Eight* sound, Long count, const GainCourse& course);
void mixWithGains(Eight* mix, const Eight* sound, Long count, const GainCourse& course);

inline namespace kxaudioengine {

// Mixes the left and right channels into two outputs at once.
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
// `isFirst`: overwrites the mix buffers instead of adding to them.
void mixPair(const MixPair& mix, const SoundPair& sound, Long count, const GainPair& gains, bool isFirst);

// Fast path for a sampler with only one bank of voices: writes their sum directly to the outputs.
void sumPair(float* left, float* right, const SoundPair& sound, Long count, const GainPair& gains);
// Fast path for a single voice.
void takeVoice(float* left, float* right, int voice, const SoundPair& sound, Long count, const GainPair& gains);

// Sums eight interleaved voices.
void sumVoices(float* sum, const Eight* mix, Long count);
