/*
 * Computes sound for eight voices side by side. resample() fills the column of one voice, while
 * the other loops treat all eight at once. Nothing is remembered between calls, so the caller must
 * carry places, steps and gains on from block to block.
 */
#include "kxaudioengine/Sampler/VoiceLoops.h"

int64_t resample(Eight* sound, int voice, Long count, const ReadCourse& course)
{
    constexpr float kFraction = 1.0F / 16777216.0F;  // 24 bits of the fraction are as many as a float has
    const int64_t stride = course.stride;
    int64_t place = course.place;
    int64_t step = course.step;
    for (Long i = 0; i < count; ++i) {
        const float* frame = course.frames + (place >> 32) * stride;
        const float t = float(int32_t(uint32_t(place) >> 8)) * kFraction;
        const float before = frame[0];
        const float here = frame[stride];
        const float next = frame[2 * stride];
        // A parabola that meets the three frames at t = -1, 0 and 1. For frames 0, 1 and 4 and t =
        // 0.5, it gives 1 + 0.5 * (2 + 0.5 * 1) = 2.25.
        sound[i][voice] = here + t * ((next - before) / 2 + t * ((next + before) / 2 - here));
        place += step;
        step += course.stepChange;
    }
    // The changed step is not returned; it has grown by count times stepChange.
    return place;
}

void applyGains(Eight* sound, Long count, const GainCourse& course)
{
    Eight gain = course.gain;
    for (Long i = 0; i < count; ++i) {
        sound[i] *= gain;
        gain += course.step;
    }
}

void mixWithGains(Eight* mix, const Eight* sound, Long count, const GainCourse& course)
{
    Eight gain = course.gain;
    for (Long i = 0; i < count; ++i) {
        gain += course.step;
        mix[i] += sound[i] * gain;
    }
}

void sumVoices(float* sum, const Eight* mix, Long count)
{
    for (Long i = 0; i < count; ++i) {
        const Eight& voices = mix[i];
        const float low = (voices[0] + voices[4]) + (voices[1] + voices[5]);
        const float high = (voices[2] + voices[6]) + (voices[3] + voices[7]);
        sum[i] = low + high;
    }
}
