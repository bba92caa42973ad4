/*
 * Does the per-sample work of sampler voices in two layers: first one voice at a time while its
 * sample is read, then eight voices side by side in vectors for gains and mixing. The functions at
 * the end hand a loop struct to runBest, together with pointers to the course data. resample fills
 * a plain float buffer per voice, interleave turns eight such buffers into one row per frame, and
 * the gain, mix and sum loops work on those rows. Nothing is kept between calls: the caller passes
 * gains in and gets the new position back. Loops that take several frames at once end with a
 * scalar loop, so the count need not be a multiple of anything.
 */
#include "kxaudioengine/Sampler/Playing/VoiceLoops.h"

#include <cstring>

#include "frameworks/KxDSP/BestLoop.h"

namespace {

using Four = float __attribute__((vector_size(16)));
using LaneWords = uint32_t __attribute__((vector_size(32)));
using LaneLongs = int32_t __attribute__((vector_size(32)));

constexpr float kFraction = 1.0F / 16777216.0F;  // uses the upper 24 bits of the fraction, as a float has no more
// Shifting the 32-bit fraction right by 8 leaves a value below 2^24, which a float holds exactly
// and which is positive as a signed integer too, so the vector loops can convert it as int32_t. A
// fraction of 0x80000000 becomes 8388608, which times kFraction is 0.5.
constexpr int kFractionShift = 8;

// Parabola through three neighbouring samples, where t runs from 0 at `here` to just below 1 at
// `next`. With t = 0 it gives `here`, and with t = 1 it would give `next`, so consecutive pieces
// join without a jump. For before 0, here 1, next 4 and t 0.5 it gives 1 + 0.5 * (2 + 0.5 * 1) =
// 2.25.
[[gnu::always_inline]] inline float curve(float before, float here, float next, float t)
{
    return here + t * ((next - before) / 2 + t * ((next + before) / 2 - here));
}

[[gnu::always_inline]] inline void loadFour(Four& four, const float* from) { std::memcpy(&four, from, sizeof four); }

// Fast path for the most frequent case: mono with a constant step, eight frames at a time.
struct ResampleMono {
    // Loads four samples at the position of output frame `first`, and four at that of the fourth frame after it.
    [[gnu::always_inline]] static inline void loadRows(Lanes& rows, const float* frames, int64_t place, int64_t step)
    {
        // The halves hold frames four apart, not neighbours, so that the transposition in run()
        // never has to move values between the 16-byte halves of a vector. The fourth sample of a
        // row is loaded only because the vector is that wide; the transposition drops it.
        Four low, high;
        loadFour(low, frames + (place >> 32));
        loadFour(high, frames + ((place + 4 * step) >> 32));
        rows = __builtin_shufflevector(low, high, 0, 1, 2, 3, 4, 5, 6, 7);
    }

    // `frames` points to the sample before position 0, so the whole part of a position indexes the
    // `before` sample directly. stepChange is ignored here, which is why resample() comes this way
    // only when it is zero.
    [[gnu::always_inline]] static inline void run(float* to, const float* frames, Long count, const ReadCourse* course)
    {
        const int64_t step = course->step;
        int64_t place = course->place;
        LaneWords fraction;
        // The cast keeps the low 32 bits, which are the fraction in a 32.32 number. The whole
        // parts are taken from the 64-bit `place` in loadRows, so nothing is lost when these lanes
        // wrap.
        for (int i = 0; i < kNumLanes; ++i)
            fraction[i] = uint32_t(place + i * step);
        // Wraps modulo 2^32 on purpose. With a step of 1.5, eight steps are 12.0, so the fractions
        // don't change from one block to the next and this is 0.
        const LaneWords fractionStep = LaneWords {} + uint32_t(kNumLanes * step);
        Long i = 0;
        for (; i + kNumLanes <= count; i += kNumLanes) {
            Lanes a, b, c, d;
            loadRows(a, frames, place, step);
            loadRows(b, frames, place + step, step);
            loadRows(c, frames, place + 2 * step, step);
            loadRows(d, frames, place + 3 * step, step);
            // Transpose, so that each vector contains the same neighbour of all eight frames.
            const Lanes ab = __builtin_shufflevector(a, b, 0, 8, 1, 9, 4, 12, 5, 13);
            const Lanes cd = __builtin_shufflevector(c, d, 0, 8, 1, 9, 4, 12, 5, 13);
            const Lanes abNext = __builtin_shufflevector(a, b, 2, 10, 3, 11, 6, 14, 7, 15);
            const Lanes cdNext = __builtin_shufflevector(c, d, 2, 10, 3, 11, 6, 14, 7, 15);
            // The row of a holds frames 0 and 4, b holds 1 and 5, c 2 and 6, d 3 and 7. ab begins
            // with a0 b0 a1 b1, and taking two elements from each of ab and cd gives a0 b0 c0 d0
            // in the low half and the same for frames 4 to 7 in the high half, which is output
            // order.
            const Lanes before = __builtin_shufflevector(ab, cd, 0, 1, 8, 9, 4, 5, 12, 13);
            const Lanes here = __builtin_shufflevector(ab, cd, 2, 3, 10, 11, 6, 7, 14, 15);
            const Lanes next = __builtin_shufflevector(abNext, cdNext, 0, 1, 8, 9, 4, 5, 12, 13);
            const Lanes t = __builtin_convertvector((LaneLongs)(fraction >> kFractionShift), Lanes) * kFraction;
            // Same formula as curve(), which the loop for the remaining frames uses. Both must
            // change together, or the sound would differ between the last few frames of a block
            // and the others.
            const Lanes sound = here + t * ((next - before) * 0.5F + t * ((next + before) * 0.5F - here));
            std::memcpy(to + i, &sound, sizeof sound);
            place += kNumLanes * step;
            fraction += fractionStep;
        }
        // `place` has already moved past the frames done in vectors, so this continues at frame i.
        // It handles up to seven frames.
        for (; i < count; ++i, place += step) {
            const float* frame = frames + (place >> 32);
            to[i] = curve(frame[0], frame[1], frame[2], float(uint32_t(place) >> kFractionShift) * kFraction);
        }
    }
};

// Stereo, four frames at a time.
struct ResampleStereo {
    using Pairs = int64_t __attribute__((vector_size(32)));  // both samples of a frame in one element
    using PairOfPairs = int64_t __attribute__((vector_size(16)));

    // Loads two consecutive frames at each of two positions.
    [[gnu::always_inline]] static inline void loadRows(Pairs& rows, const float* first, const float* second)
    {
        // Each 64-bit element is only a container for a left and a right float, so that a shuffle
        // moves a frame as a unit. The elements are never used as numbers.
        PairOfPairs low, high;
        std::memcpy(&low, first, sizeof low);
        std::memcpy(&high, second, sizeof high);
        rows = __builtin_shufflevector(low, high, 0, 1, 2, 3);
    }

    // Makes four output frames in the order L0 R0 L1 R1 and so on. Positions count frames, so the
    // index is doubled to get floats.
    [[gnu::always_inline]] static inline void makeFour(Lanes& sound, const float* frames, int64_t place, int64_t step)
    {
        const float* a = frames + 2 * (place >> 32);
        const float* b = frames + 2 * ((place + step) >> 32);
        const float* c = frames + 2 * ((place + 2 * step) >> 32);
        const float* d = frames + 2 * ((place + 3 * step) >> 32);
        Pairs ac, bd, acNext, bdNext;
        // ac holds the `before` and `here` frames for output frame 0, then the same two for frame
        // 2; bd does this for frames 1 and 3. Taking elements 0, 4, 2, 6 then yields the `before`
        // frames in the order 0, 1, 2, 3.
        loadRows(ac, a, c), loadRows(bd, b, d);
        // Four floats further on is the `next` frame. The frame after it is loaded as well, but
        // not used.
        loadRows(acNext, a + 4, c + 4), loadRows(bdNext, b + 4, d + 4);
        const Lanes before = (Lanes)__builtin_shufflevector(ac, bd, 0, 4, 2, 6);
        const Lanes here = (Lanes)__builtin_shufflevector(ac, bd, 1, 5, 3, 7);
        const Lanes next = (Lanes)__builtin_shufflevector(acNext, bdNext, 0, 4, 2, 6);
        const auto low = uint32_t(place);
        const auto pace = uint32_t(step);
        // Both channels of a frame share a fraction, hence the doubled multipliers. The sums wrap
        // modulo 2^32, which leaves just the fraction, as in the mono loop.
        const LaneWords fraction = LaneWords {} + low + LaneWords { 0, 0, 1, 1, 2, 2, 3, 3 } * pace;
        const Lanes t = __builtin_convertvector((LaneLongs)(fraction >> kFractionShift), Lanes) * kFraction;
        sound = here + t * ((next - before) * 0.5F + t * ((next + before) * 0.5F - here));
    }

    // Reads only course->left and takes the right channel from the float after each left one, so
    // the caller has to make sure that the channels are interleaved like this.
    [[gnu::always_inline]] static inline void run(float* left, float* right, Long count, const ReadCourse* course)
    {
        const float* frames = course->left;
        const int64_t step = course->step;
        int64_t place = course->place;
        Long i = 0;
        for (; i + kNumLanes <= count; i += kNumLanes, place += kNumLanes * step) {
            Lanes first, second;
            makeFour(first, frames, place, step);
            makeFour(second, frames, place + 4 * step, step);
            // The even elements of both vectors are the left channel, the odd ones the right
            // channel.
            const Lanes leftSound = __builtin_shufflevector(first, second, 0, 2, 4, 6, 8, 10, 12, 14);
            const Lanes rightSound = __builtin_shufflevector(first, second, 1, 3, 5, 7, 9, 11, 13, 15);
            std::memcpy(left + i, &leftSound, sizeof leftSound);
            std::memcpy(right + i, &rightSound, sizeof rightSound);
        }
        for (; i < count; ++i, place += step) {
            const float* frame = frames + 2 * (place >> 32);
            const float t = float(uint32_t(place) >> kFractionShift) * kFraction;
            left[i] = curve(frame[0], frame[2], frame[4], t);
            right[i] = curve(frame[1], frame[3], frame[5], t);
        }
    }
};

// Turns eight separate buffers into rows of eight voices. It transposes blocks of four frames by
// four voices, voices 0 to 3 first and then 4 to 7, and writes each block into its half of the
// rows. Every one of the eight pointers must have `count` readable samples, even for a lane
// without a voice.
struct Interleave {
    [[gnu::always_inline]] static inline void run(Eight* sound, const float* const* voices, Long count)
    {
        Long i = 0;
        for (; i + 4 <= count; i += 4) {
            for (int half = 0; half < 2; ++half) {
                Four a, b, c, d;
                loadFour(a, voices[4 * half] + i);
                loadFour(b, voices[4 * half + 1] + i);
                loadFour(c, voices[4 * half + 2] + i);
                loadFour(d, voices[4 * half + 3] + i);
                // Interleaving twice transposes the block: abLow is a0 b0 a1 b1 and cdLow is c0 d0
                // c1 d1, so their first pairs together make frame 0, a0 b0 c0 d0.
                const Four abLow = __builtin_shufflevector(a, b, 0, 4, 1, 5);
                const Four abHigh = __builtin_shufflevector(a, b, 2, 6, 3, 7);
                const Four cdLow = __builtin_shufflevector(c, d, 0, 4, 1, 5);
                const Four cdHigh = __builtin_shufflevector(c, d, 2, 6, 3, 7);
                const Four frames[4] = { __builtin_shufflevector(abLow, cdLow, 0, 1, 4, 5),
                                         __builtin_shufflevector(abLow, cdLow, 2, 3, 6, 7),
                                         __builtin_shufflevector(abHigh, cdHigh, 0, 1, 4, 5),
                                         __builtin_shufflevector(abHigh, cdHigh, 2, 3, 6, 7) };
                for (int frame = 0; frame < 4; ++frame)
                    std::memcpy(reinterpret_cast<char*>(&sound[i + frame]) + half * sizeof(Four), &frames[frame],
                                sizeof(Four));
            }
        }
        for (; i < count; ++i) {
            for (int voice = 0; voice < kNumLanes; ++voice)
                sound[i][voice] = voices[voice][i];
        }
    }
};

// Applies the gain before adding the step, so the first frame gets `gain` itself and the end value
// is left for the next call to start with. Gain 0 and step 0.25 give 0, 0.25, 0.5 and 0.75 over
// four frames. The loops that mix do it the other way round.
struct ApplyGains {
    [[gnu::always_inline]] static inline void run(Eight* sound, Long count, const GainCourse* course)
    {
        Lanes gain, step;
        load(gain, course->gain), load(step, course->step);
        for (Long i = 0; i < count; ++i) {
            Lanes voices;
            load(voices, sound[i]);
            store(sound[i], voices * gain);
            gain += step;
        }
    }
};

struct MixWithGains {
    [[gnu::always_inline]] static inline void run(Eight* mix, const Eight* sound, Long count, const GainCourse* course)
    {
        Lanes gain, step;
        load(gain, course->gain), load(step, course->step);
        for (Long i = 0; i < count; ++i) {
            Lanes voices, mixed;
            load(voices, sound[i]), load(mixed, mix[i]);
            gain += step;
            store(mix[i], mixed + voices * gain);
        }
    }
};

// The first voices overwrite the mix buffer.
template <bool isFirst>
struct MixBoth {
    // The two outputs must be different buffers. Both are loaded before either is stored, so with
    // a single buffer the right channel would replace the left one.
    [[gnu::always_inline]] static inline void run(MixPair mix, SoundPair sound, Long count, const GainPair* gains)
    {
        Lanes left, leftStep, right, rightStep;
        load(left, gains->left.gain), load(leftStep, gains->left.step);
        load(right, gains->right.gain), load(rightStep, gains->right.step);
        for (Long i = 0; i < count; ++i) {
            Lanes leftSound, rightSound, leftMix, rightMix;
            load(leftSound, sound.left[i]), load(rightSound, sound.right[i]);
            left += leftStep, right += rightStep;
            leftSound *= left, rightSound *= right;
            // When overwriting, the old contents aren't read at all, so the buffers need no
            // clearing beforehand.
            if constexpr (!isFirst) {
                load(leftMix, mix.left[i]), load(rightMix, mix.right[i]);
                leftSound += leftMix, rightSound += rightMix;
            }
            store(mix.left[i], leftSound), store(mix.right[i], rightSound);
        }
    }
};

// Four frames at a time. The order of additions is the same for every frame.
struct SumVoices {
    // Adds up four frames whose voices were already added in pairs.
    [[gnu::always_inline]] static inline void sumFour(Four& sums, Four a, Four b, Four c, Four d)
    {
        // Adds neighbours within each frame: ab becomes a0+a1, b0+b1, a2+a3, b2+b3. The last line
        // then adds the two halves, which leaves one sum per frame in the order a, b, c, d.
        const Four ab = __builtin_shufflevector(a, b, 0, 4, 2, 6) + __builtin_shufflevector(a, b, 1, 5, 3, 7);
        const Four cd = __builtin_shufflevector(c, d, 0, 4, 2, 6) + __builtin_shufflevector(c, d, 1, 5, 3, 7);
        sums = __builtin_shufflevector(ab, cd, 0, 1, 4, 5) + __builtin_shufflevector(ab, cd, 2, 3, 6, 7);
    }

    // Adds voice 4 to voice 0, 5 to 1, 6 to 2 and 7 to 3.
    [[gnu::always_inline]] static inline void loadHalves(Four& sum, const Eight& voices)
    {
        Four low, high;
        loadFour(low, voices.voices.data());
        loadFour(high, voices.voices.data() + 4);
        sum = low + high;
    }

    [[gnu::always_inline]] static inline void run(float* sum, const Eight* mix, Long count)
    {
        Long i = 0;
        for (; i + 4 <= count; i += 4) {
            Four a, b, c, d;
            loadHalves(a, mix[i]), loadHalves(b, mix[i + 1]);
            loadHalves(c, mix[i + 2]), loadHalves(d, mix[i + 3]);
            Four sums;
            sumFour(sums, a, b, c, d);
            std::memcpy(sum + i, &sums, sizeof sums);
        }
        for (; i < count; ++i) {
            Four a;
            loadHalves(a, mix[i]);
            // Float addition depends on the order, so the brackets repeat that of sumFour(). A
            // frame then gets the same sum wherever the blocks of four happen to end.
            sum[i] = (a[0] + a[1]) + (a[2] + a[3]);
        }
    }
};

// Calculates the gains of four frames independently, to avoid a dependency between frames.
struct SumPair {
    [[gnu::always_inline]] static inline void addHalves(Four& sum, const Eight& sound, const Lanes& gain)
    {
        Lanes voices;
        load(voices, sound);
        voices *= gain;
        sum = __builtin_shufflevector(voices, voices, 0, 1, 2, 3) + __builtin_shufflevector(voices, voices, 4, 5, 6, 7);
    }

    // `gain` comes in as the value before the first frame and leaves as that of the fourth, so the
    // frames use gain plus 1, 2, 3 and 4 steps. Going through `second` takes two dependent
    // additions per four frames, not four.
    [[gnu::always_inline]] static inline void sumFour(
        float* sum, const Eight* sound, Lanes& gain, const Lanes& step, const Lanes& twoSteps)
    {
        const Lanes second = gain + twoSteps;
        Four a, b, c, d, sums;
        addHalves(a, sound[0], gain + step), addHalves(b, sound[1], second);
        addHalves(c, sound[2], second + step), addHalves(d, sound[3], second + twoSteps);
        gain = second + twoSteps;
        SumVoices::sumFour(sums, a, b, c, d);
        std::memcpy(sum, &sums, sizeof sums);
    }

    [[gnu::always_inline]] static inline void run(
        float* left, float* right, SoundPair sound, Long count, const GainPair* gains)
    {
        Lanes leftGain, leftStep, rightGain, rightStep;
        load(leftGain, gains->left.gain), load(leftStep, gains->left.step);
        load(rightGain, gains->right.gain), load(rightStep, gains->right.step);
        const Lanes twoLeftSteps = leftStep + leftStep, twoRightSteps = rightStep + rightStep;
        Long i = 0;
        for (; i + 4 <= count; i += 4) {
            sumFour(left + i, sound.left + i, leftGain, leftStep, twoLeftSteps);
            sumFour(right + i, sound.right + i, rightGain, rightStep, twoRightSteps);
        }
        for (; i < count; ++i) {
            Four a, b;
            // The step is added first here too, as in sumFour(), so the ramp continues evenly into
            // the remaining frames.
            addHalves(a, sound.left[i], leftGain += leftStep);
            addHalves(b, sound.right[i], rightGain += rightStep);
            left[i] = (a[0] + a[1]) + (a[2] + a[3]);
            right[i] = (b[0] + b[1]) + (b[2] + b[3]);
        }
    }
};

// Picks one lane out of the rows, applies its ramp and ignores the other seven lanes. The output
// is overwritten.
struct TakeVoice {
    [[gnu::always_inline]] static inline void run(
        float* to, const Eight* sound, int voice, Long count, float gain, float step)
    {
        Lanes gains;
        for (int i = 0; i < kNumLanes; ++i)
            gains[i] = gain + float(i + 1) * step;
        Long i = 0;
        for (; i + kNumLanes <= count; i += kNumLanes) {
            Lanes frames;
            for (int frame = 0; frame < kNumLanes; ++frame)
                frames[frame] = sound[i + frame][voice];
            frames *= gains;
            gains += float(kNumLanes) * step;
            std::memcpy(to + i, &frames, sizeof frames);
        }
        for (int frame = 0; i < count; ++i, ++frame)
            to[i] = sound[i][voice] * gains[frame];
    }
};

}  // namespace

// Positions are relative to the course's pointers, so the caller has to add the frame from which
// it made them. `left` must not be null.
int64_t resample(float* left, float* right, Long count, const ReadCourse& course)
{
    // Valid only while the step is constant, so just the two fast paths return it.
    const int64_t end = course.place + count * course.step;
    if (course.stepChange == 0 && course.stride == 1) {
        // With a stride of 1 the channels lie in separate arrays, and each can be resampled as if
        // it were mono.
        runBest<ResampleMono>(left, course.left, count, &course);
        if (right)
            runBest<ResampleMono>(right, course.right, count, &course);
        return end;
    }
    if (course.stepChange == 0 && course.stride == 2 && right && course.right == course.left + 1) {
        runBest<ResampleStereo>(left, right, count, &course);
        return end;
    }
    const int64_t stride = course.stride;
    int64_t place = course.place;
    int64_t step = course.step;
    // Handles gliding steps and the remaining layouts, such as one channel read from interleaved
    // data. The step changes after it was used, so with step 1.0 and stepChange 0.5 the positions
    // are 0, 1, 2.5 and 4.5.
    for (Long i = 0; i < count; ++i) {
        const int64_t frame = (place >> 32) * stride;
        const float t = float(uint32_t(place) >> kFractionShift) * kFraction;
        left[i] = curve(course.left[frame], course.left[frame + stride], course.left[frame + 2 * stride], t);
        if (right)
            right[i] = curve(course.right[frame], course.right[frame + stride], course.right[frame + 2 * stride], t);
        place += step;
        step += course.stepChange;
    }
    return place;
}

void interleave(Eight* sound, const std::array<const float*, kNumLanes>& voices, Long count)
{
    runBest<Interleave>(sound, voices.data(), count);
}

void applyGains(Eight* sound, Long count, const GainCourse& course) { runBest<ApplyGains>(sound, count, &course); }

void mixWithGains(Eight* mix, const Eight* sound, Long count, const GainCourse& course)
{
    runBest<MixWithGains>(mix, sound, count, &course);
}

// Chooses the variant once per call, so the loop itself has no branch for it.
void mixPair(const MixPair& mix, const SoundPair& sound, Long count, const GainPair& gains, bool isFirst)
{
    if (isFirst)
        runBest<MixBoth<true>>(mix, sound, count, &gains);
    else
        runBest<MixBoth<false>>(mix, sound, count, &gains);
}

void sumPair(float* left, float* right, const SoundPair& sound, Long count, const GainPair& gains)
{
    runBest<SumPair>(left, right, sound, count, &gains);
}

// The two sounds may be the same buffer, as for mono voices; only the gains differ then.
void takeVoice(float* left, float* right, int voice, const SoundPair& sound, Long count, const GainPair& gains)
{
    runBest<TakeVoice>(left, sound.left, voice, count, gains.left.gain[voice], gains.left.step[voice]);
    runBest<TakeVoice>(right, sound.right, voice, count, gains.right.gain[voice], gains.right.step[voice]);
}

void sumVoices(float* sum, const Eight* mix, Long count) { runBest<SumVoices>(sum, mix, count); }
