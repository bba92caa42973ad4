/*
 * Saturates and filters eight voices at once, each in its own lane of an Eight. Process() compares
 * the settings with those of the last call; after a change, take() keeps the old coefficients and
 * design() calculates new ones for each voice. Each channel then passes through saturate() and one
 * or two linear stages, which RunStage runs with constant coefficients and RunMovingStage with a
 * ramp. The channels share the coefficients but have their own Memory. Ramps start from what the
 * last call left, so Reset() marks voices that have nothing to start from.
 */
#include "frameworks/KxDSP/CSamplerFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "frameworks/KxDSP/BestLoop.h"

namespace {

constexpr int kTableSteps = 1024;
constexpr float kLowestCutoff = 20;
constexpr float kCutoffRange = 1000;

// Table of frequencies by cutoff, with linear interpolation.
const std::array<float, kTableSteps + 2> kFrequencies = [] {
    // Two entries more than steps: cutoff 1 gives step 1024, and the interpolation also reads
    // entry 1025. Entry 512 is 20 * sqrt(1000), about 632 Hz.
    std::array<float, kTableSteps + 2> frequencies {};
    for (int i = 0; i < int(frequencies.size()); ++i)
        frequencies[size_t(i)] = kLowestCutoff * std::pow(kCutoffRange, float(i) / kTableSteps);
    return frequencies;
}();

// Prewarps the cutoff frequency for the bilinear transform.
float warpedCutoff(float cutoff, double sampleRate)
{
    // Keeps x at or below 1.43, short of the tangent's pole at pi / 2. With a top frequency of 20
    // kHz, this takes effect only at sample rates below about 43,956 Hz.
    constexpr float kHighest = 0.455F;  // fraction of the sample rate
    const float place = std::clamp(cutoff, 0.0F, 1.0F) * kTableSteps;
    const auto step = size_t(place);
    const float frequency = kFrequencies[step] + (place - float(step)) * (kFrequencies[step + 1] - kFrequencies[step]);
    const float x = std::numbers::pi_v<float> * std::min(frequency / float(sampleRate), kHighest);
    const float square = x * x;
    // A rational approximation of tan(x). At the largest x, 1.43, both are about 7.03.
    return x * (945 - square * (105 - square)) / (945 - square * (420 - 15 * square));
}

// Soft saturation, which increases with `push`. `level` is the gain of soft sounds.
struct Saturation {
    Eight push;
    Eight level;
};

struct Saturate {
    [[gnu::always_inline]] static inline void run(
        Eight* sound, int frames, const Saturation* before, const Saturation* after)
    {
        Lanes push, level, pushAfter, levelAfter;
        load(push, before->push), load(level, before->level);
        load(pushAfter, after->push), load(levelAfter, after->level);
        // The steps are added before each frame is processed, so the last frame reaches `after`,
        // where the next block starts.
        const Lanes pushStep = (pushAfter - push) / float(frames);
        const Lanes levelStep = (levelAfter - level) / float(frames);
        for (int i = 0; i < frames; ++i) {
            push += pushStep;
            level += levelStep;
            Lanes x;
            load(x, sound[i]);
            x *= push;
            // Beyond 3 the curve below would rise again. At 3 it gives 3 * 36 / 108 = 1 with a
            // slope of 0, so the limit joins without a corner and the output stays within level /
            // push.
            x = x > 3 ? Lanes {} + 3 : x;
            x = x < -3 ? Lanes {} - 3 : x;
            const Lanes square = x * x;
            // For small x the fraction tends to x / push, which is the incoming sound, so quiet
            // sounds are just multiplied by `level`.
            store(sound[i], level * x * (27 + square) / (push * (27 + 9 * square)));
        }
    }
};

}  // namespace

// ---- stages

// How the outputs of a filter stage are mixed.
struct CSamplerFilter::Mix {
    float low;
    float band;
    float input;
};

// Solves one frame of a state-variable filter with trapezoidal integrators, so that a stage
// becomes a plain matrix. The band-pass is scale * first + gain * (input - second), the low-pass
// is second + g * band-pass, and each new state is twice its output minus the old state. With g
// and damping 0, the states hold their values.
void CSamplerFilter::setStage(Stage& stage, int voice, float g, float damping, const Mix& mix)
{
    const float scale = 1 / (1 + g * (g + damping));
    const float gain = g * scale;
    stage[kFirstFromFirst][voice] = 2 * scale - 1;
    stage[kFirstFromSecond][voice] = -2 * gain;
    stage[kFirstFromInput][voice] = 2 * gain;
    stage[kSecondFromFirst][voice] = 2 * gain;
    stage[kSecondFromSecond][voice] = 1 - 2 * g * gain;
    stage[kSecondFromInput][voice] = 2 * g * gain;
    stage[kOutputFromFirst][voice] = mix.low * gain + mix.band * scale;
    stage[kOutputFromSecond][voice] = mix.low * (1 - g * gain) - mix.band * gain;
    stage[kOutputFromInput][voice] = mix.low * g * gain + mix.band * gain + mix.input;
}

// A first-order low-pass, with a single state variable.
void CSamplerFilter::setSimpleStage(Stage& stage, int voice, float g, float level)
{
    const float part = g / (1 + g);
    // Comes first because it fills all nine coefficients, of which the lines below replace three;
    // `second` is left unconnected. For g = 1, part is 0.5, so the output is `level` times half
    // the input plus half of `first`.
    setStage(stage, voice, 0, 0, { 0, 0, level * part });
    stage[kFirstFromFirst][voice] = 1 - 2 * part;
    stage[kFirstFromInput][voice] = 2 * part;
    stage[kOutputFromFirst][voice] = level * (1 - part);
}

// Processes two frames at a time: the state after both is calculated directly from the state before them, which avoids
// a dependency between the frames.
struct CSamplerFilter::RunStage {
    [[gnu::always_inline]] static inline void run(Eight* sound, int frames, Memory* memory, const Stage* stage)
    {
        Lanes a, b, c, d, e, f, x, y, z, first, second;
        load(a, (*stage)[kFirstFromFirst]), load(b, (*stage)[kFirstFromSecond]), load(c, (*stage)[kFirstFromInput]);
        load(d, (*stage)[kSecondFromFirst]), load(e, (*stage)[kSecondFromSecond]), load(f, (*stage)[kSecondFromInput]);
        load(x, (*stage)[kOutputFromFirst]), load(y, (*stage)[kOutputFromSecond]), load(z, (*stage)[kOutputFromInput]);
        load(first, memory->first), load(second, memory->second);
        // With A as the state matrix and B as the input column, the state two frames on is A * A *
        // state + A * B * input + B * nextInput. x2, y2 and z2 express the second output by the
        // state before the first frame.
        const Lanes a2 = a * a + b * d, b2 = a * b + b * e, c2 = a * c + b * f;
        const Lanes d2 = d * a + e * d, e2 = d * b + e * e, f2 = d * c + e * f;
        const Lanes x2 = x * a + y * d, y2 = x * b + y * e, z2 = x * c + y * f;
        int i = 0;
        for (; i + 2 <= frames; i += 2) {
            Lanes input, nextInput;
            load(input, sound[i]), load(nextInput, sound[i + 1]);
            store(sound[i], (z * input + x * first) + y * second);
            store(sound[i + 1], (z * nextInput + z2 * input) + (x2 * first + y2 * second));
            const Lanes heardFirst = c * nextInput + c2 * input;
            const Lanes heardSecond = f * nextInput + f2 * input;
            // The new `first` waits in `next`, as the line for `second` still needs the old one.
            const Lanes next = (heardFirst + b2 * second) + a2 * first;
            second = (heardSecond + e2 * second) + d2 * first;
            first = next;
        }
        // An odd count leaves one frame: of 5, the loop takes two pairs, and the last is done here
        // with the single-frame coefficients.
        if (i < frames) {
            Lanes input;
            load(input, sound[i]);
            store(sound[i], z * input + x * first + y * second);
            const Lanes next = c * input + a * first + b * second;
            second = f * input + d * first + e * second;
            first = next;
        }
        store(memory->first, first), store(memory->second, second);
    }
};

// Like RunStage, with linearly interpolated coefficients. This is stable: neither end point amplifies the state, so no
// interpolation between them does.
struct CSamplerFilter::RunMovingStage {
    [[gnu::always_inline]] static inline void run(Eight* sound, int frames, Memory* memory, const Stage* from,
                                                const Stage* to)
    {
        // The two-frame shortcut of RunStage needs constant coefficients, so here each frame
        // depends on the one before.
        Lanes now[kNumCoefficients];
        Lanes step[kNumCoefficients];
        for (size_t i = 0; i < kNumCoefficients; ++i) {
            Lanes end;
            load(now[i], (*from)[i]), load(end, (*to)[i]);
            step[i] = (end - now[i]) / float(frames);
        }
        Lanes first, second;
        load(first, memory->first), load(second, memory->second);
        for (int i = 0; i < frames; ++i) {
            Lanes input;
            load(input, sound[i]);
            store(sound[i],
                  now[kOutputFromInput] * input + now[kOutputFromFirst] * first + now[kOutputFromSecond] * second);
            const Lanes next =
                now[kFirstFromInput] * input + now[kFirstFromFirst] * first + now[kFirstFromSecond] * second;
            second = now[kSecondFromInput] * input + now[kSecondFromFirst] * first + now[kSecondFromSecond] * second;
            first = next;
            for (size_t part = 0; part < kNumCoefficients; ++part)
                now[part] += step[part];
        }
        store(memory->first, first), store(memory->second, second);
    }
};

// ---- the filter

void CSamplerFilter::SetFilterMode(int voice, eFilterMode mode, bool isFat)
{
    m_modes[size_t(voice)] = mode;
    m_isFat[size_t(voice)] = isFat;
    // Makes the next Process() call take() even if the settings are equal, as the modes are read
    // only in design().
    m_hasModes = false;
}

void CSamplerFilter::Reset(int voice)
{
    // Without this, take() would ramp from the coefficients and drive of the lane's previous
    // sound. Clearing m_hasModes ensures that take() runs.
    m_isNew[size_t(voice)] = true;
    m_hasModes = false;
    for (auto* memories : { &m_left, &m_right }) {
        for (auto& memory : *memories)
            memory.first[voice] = memory.second[voice] = 0;
    }
}

// The right memory is not updated while `right` is null, so it continues from the state that the
// left channel has reached.
void CSamplerFilter::beginStereo() { m_right = m_left; }

void CSamplerFilter::design(const Settings& settings)
{
    // Damping without resonance. It decreases with increasing resonance.
    constexpr float kAlone = 1.4142F;
    // Without resonance, this and the first-order stage form a third-order Butterworth filter, (s
    // + 1)(s * s + s + 1). The next two dampings do the same for fourth order.
    constexpr float kWithFirstOrder = 1.0F;
    constexpr float kFirstOfTwo = 1.8478F;
    constexpr float kSecondOfTwo = 0.7654F;
    // Keeps the damping above 0: at full resonance, kAlone gives 1.4142 * 0.02 = 0.028.
    constexpr float kResonanceRange = 0.98F;

    auto& [first, second] = m_stages;
    m_hasSecondStage = false;
    for (int voice = 0; voice < kNumLanes; ++voice) {
        const float g = warpedCutoff(settings.cutoff[voice], m_sampleRate);
        const float resonance = 1 - kResonanceRange * settings.resonance[voice];
        const float level = m_isFat[size_t(voice)] ? 1.0F : 1.0F - settings.resonance[voice] / 2;
        const float damping = kAlone * resonance;
        const auto mode = m_modes[size_t(voice)];
        m_hasSecondStage = m_hasSecondStage || mode == kLowPass18 || mode == kLowPass24;
        switch (mode) {
        case kLowPass12: setStage(first, voice, g, damping, { level, 0, 0 }); break;
        // The band-pass output peaks at 1 / damping, so mixing it by `damping` gives a gain of 1
        // at the cutoff for any resonance.
        case kBandPass: setStage(first, voice, g, damping, { 0, damping, 0 }); break;
        // Taking the low-pass and the damped band-pass from the input leaves the high-pass.
        case kHighPass: setStage(first, voice, g, damping, { -1, -damping, 1 }); break;
        case kLowPass6: setSimpleStage(first, voice, g, level); break;
        case kLowPass18:
            setStage(first, voice, g, kWithFirstOrder * resonance, { 1, 0, 0 });
            setSimpleStage(second, voice, g, level);
            continue;
        case kLowPass24:
            setStage(first, voice, g, kFirstOfTwo, { 1, 0, 0 });
            setStage(second, voice, g, kSecondOfTwo * resonance, { level, 0, 0 });
            continue;
        }
        // Passes the sound on unchanged. A single voice with a two-stage mode makes the second
        // stage run for all lanes, so the others need a neutral one. The two-stage modes skip this
        // with `continue`.
        setStage(second, voice, 0, 0, { 0, 0, 1 });
    }
    // Blends each stage with its own input. The state coefficients are untouched, so the state
    // follows the sound even at dry = 1, ready for when dry falls. A neutral stage stays neutral:
    // 1 * (1 - dry) + dry = 1.
    for (Stage& stage : m_stages) {
        for (int voice = 0; voice < kNumLanes; ++voice) {
            const float dry = settings.dry[voice];
            for (const auto output : {kOutputFromFirst, kOutputFromSecond, kOutputFromInput})
                stage[output][voice] *= 1 - dry;
            stage[kOutputFromInput][voice] += dry;
        }
    }
}

void CSamplerFilter::saturate(Eight* sound, int frames, const Eight& drive) const
{
    constexpr float kClean = 0.1F;
    constexpr float kHardest = 8;
    // Saturate divides by push, so it must not reach 0. At 0.001 the level is 1.0005, which leaves
    // clean voices almost unchanged when they are processed beside a driven one.
    constexpr float kNone = 1e-3F;
    const auto isClean = [](const Eight& drives) {
        return std::ranges::none_of(drives.voices, [](float value) { return value > kClean; });
    };
    // Both ends of the ramp must be clean: a drive that falls from 0.5 to 0 still needs one
    // saturated block to fade out.
    if (isClean(m_settings.drive) && isClean(drive))
        return;
    const auto saturationOf = [=](const Eight& drives) {
        Saturation saturation;
        for (int voice = 0; voice < kNumLanes; ++voice) {
            // A drive of 0.55 gives 0.45 / 0.9 * 8 = 4 and a level of sqrt(5) = 2.24, so loud
            // sounds are limited to 2.24 / 4 = 0.56.
            const float push = std::max((drives[voice] - kClean) / (1 - kClean) * kHardest, kNone);
            saturation.push[voice] = push;
            saturation.level[voice] = std::sqrt(1 + push);
        }
        return saturation;
    };
    const Saturation before = saturationOf(m_settings.drive), after = saturationOf(drive);
    runBest<Saturate>(sound, frames, &before, &after);
}

void CSamplerFilter::take(const Settings& settings)
{
    // Must come before design(), which overwrites m_stages.
    m_stagesBefore = m_stages;
    design(settings);
    for (int voice = 0; voice < kNumLanes; ++voice) {
        // A new voice starts with its settings, without interpolation.
        if (m_isNew[size_t(voice)])
            m_settings.drive[voice] = settings.drive[voice];
        // In the first call every voice is new, so this also gives m_stagesBefore its first usable
        // values.
        for (size_t i = 0; i < m_stages.size() && m_isNew[size_t(voice)]; ++i) {
            for (size_t part = 0; part < kNumCoefficients; ++part)
                m_stagesBefore[i][part][voice] = m_stages[i][part][voice];
        }
    }
    m_hasModes = true;
    m_isNew.fill(false);
}

void CSamplerFilter::Process(Eight* left, int frames, Eight* right, const Settings& settings)
{
    // The drive is not compared, as design() does not use it and saturate() ramps it by itself.
    const bool isSteady = m_hasModes && settings.cutoff == m_settings.cutoff
        && settings.resonance == m_settings.resonance && settings.dry == m_settings.dry;
    if (!isSteady)
        take(settings);
    for (auto* sound : { left, right }) {
        if (!sound)
            continue;
        saturate(sound, frames, settings.drive);
        auto& memories = sound == left ? m_left : m_right;
        for (size_t i = 0; i < (m_hasSecondStage ? 2U : 1U); ++i) {
            if (isSteady)
                runBest<RunStage>(sound, frames, &memories[i], &m_stages[i]);
            else
                runBest<RunMovingStage>(sound, frames, &memories[i], &m_stagesBefore[i], &m_stages[i]);
        }
    }
    // Stored last, because saturate() ramps from the previous call's drive for both channels.
    m_settings = settings;
}
