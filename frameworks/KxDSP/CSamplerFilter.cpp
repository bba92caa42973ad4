#include "frameworks/KxDSP/CSamplerFilter.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

namespace {

constexpr int kTableSteps = 1024;
constexpr float kLowestCutoff = 20;
constexpr float kCutoffRange = 1000;

// Frequencies by cutoff, for linear interpolation.
const std::array<float, kTableSteps + 2> kFrequencies = [] {
    std::array<float, kTableSteps + 2> frequencies {};
    for (int i = 0; i < int(frequencies.size()); ++i)
        frequencies[size_t(i)] = kLowestCutoff * std::pow(kCutoffRange, float(i) / kTableSteps);
    return frequencies;
}();

// The tangent that makes a digital filter's cutoff that of an analogue one.
void warpedCutoff(const Eight& cutoff, double sampleRate, Eight& warped)
{
    constexpr double kHighest = 0.455;  // of the sample rate
    const auto perFrame = float(1 / sampleRate);
    Eight x;
    for (int voice = 0; voice < kNumLanes; ++voice) {
        const float place = std::clamp(cutoff[voice], 0.0F, 1.0F) * kTableSteps;
        const auto step = size_t(place);
        const float frequency
            = kFrequencies[step] + (place - float(step)) * (kFrequencies[step + 1] - kFrequencies[step]);
        x[voice] = float(std::numbers::pi) * std::min(frequency * perFrame, float(kHighest));
    }
    const Eight square = x * x;
    warped = x * (945 - square * (105 - square)) / (945 - square * (420 - 15 * square));
}

// Damping of a stage, without resonance; with full resonance little of it is left.
constexpr float kDampingAlone = 1.4142F;
constexpr float kDampingWithOnePole = 1.0F;
constexpr float kDampingFirst = 1.8478F;  // of the two stages of a 24 dB filter
constexpr float kDampingSecond = 0.7654F;
constexpr float kResonanceRange = 0.98F;

// A second-order filter whose settings may change with every frame.
struct TwoPoles {
    Eight& first;
    Eight& second;
    Eight low;
    Eight band;
    void pass(const Eight& in, const Eight& g, const Eight& damping)
    {
        const Eight scale = 1 / (1 + g * (g + damping));
        const Eight rest = in - second;
        band = scale * (first + g * rest);
        low = second + g * band;
        first = 2 * band - first;
        second = 2 * low - second;
    }
};

struct OnePole {
    Eight& memory;
    Eight low;
    void pass(const Eight& in, const Eight& g)
    {
        const Eight change = (in - memory) * g / (1 + g);
        low = memory + change;
        memory = low + change;
    }
};

// Presses the sound together the more, the larger `push`.
void saturate(Eight* sound, int frames, const Eight& push, const Eight& makeUp)
{
    const Eight gain = makeUp / push;
    for (int i = 0; i < frames; ++i) {
        Eight x = sound[i] * push;
        x = x > 3 ? Eight {} + 3 : x;
        x = x < -3 ? Eight {} - 3 : x;
        const Eight square = x * x;
        sound[i] = gain * x * (27 + square) / (27 + 9 * square);
    }
}

}  // namespace

// How the settings go during one call.
struct CSamplerFilter::Course {
    Eight g;
    Eight gStep;
    Eight resonance;  // as a factor of the damping
    Eight gain;
};

void CSamplerFilter::SetFilterMode(int voice, eFilterMode mode, bool isFat)
{
    m_modes[size_t(voice)] = mode;
    m_isFat[size_t(voice)] = isFat;
}

void CSamplerFilter::Reset(int voice)
{
    for (auto* memory : { &m_left, &m_right }) {
        for (auto& one : *memory)
            one[voice] = 0;
    }
}

template <eFilterMode Mode>
void CSamplerFilter::run(Eight* sound, int frames, Memory& memory, const Course& course)
{
    auto [a, b, c, d] = memory;
    Eight g = course.g;
    for (int i = 0; i < frames; ++i) {
        g += course.gStep;
        if constexpr (Mode == kLowPass6) {
            OnePole one { a, {} };
            one.pass(sound[i], g);
            sound[i] = one.low * course.gain;
        } else if constexpr (Mode == kLowPass18) {
            OnePole one { c, {} };
            one.pass(sound[i], g);
            TwoPoles two { a, b, {}, {} };
            two.pass(one.low, g, kDampingWithOnePole * course.resonance);
            sound[i] = two.low * course.gain;
        } else if constexpr (Mode == kLowPass24) {
            TwoPoles first { c, d, {}, {} };
            first.pass(sound[i], g, Eight {} + kDampingFirst);
            TwoPoles second { a, b, {}, {} };
            second.pass(first.low, g, kDampingSecond * course.resonance);
            sound[i] = second.low * course.gain;
        } else {
            const Eight damping = kDampingAlone * course.resonance;
            TwoPoles two { a, b, {}, {} };
            two.pass(sound[i], g, damping);
            if constexpr (Mode == kBandPass)
                sound[i] = damping * two.band;
            else if constexpr (Mode == kHighPass)
                sound[i] -= damping * two.band + two.low;
            else
                sound[i] = two.low * course.gain;
        }
    }
    memory = { a, b, c, d };
}

void CSamplerFilter::run(eFilterMode mode, Eight* sound, int frames, Memory& memory, const Course& course)
{
    switch (mode) {
    case kLowPass12: return run<kLowPass12>(sound, frames, memory, course);
    case kLowPass18: return run<kLowPass18>(sound, frames, memory, course);
    case kLowPass24: return run<kLowPass24>(sound, frames, memory, course);
    case kLowPass6: return run<kLowPass6>(sound, frames, memory, course);
    case kBandPass: return run<kBandPass>(sound, frames, memory, course);
    case kHighPass: return run<kHighPass>(sound, frames, memory, course);
    }
}

void CSamplerFilter::filter(Eight* sound, int frames, Memory& memory, const Course& course) const
{
    if (std::ranges::adjacent_find(m_modes, std::not_equal_to()) == m_modes.end())
        return run(m_modes.front(), sound, frames, memory, course);

    // Just after the mode was changed: each mode filters all voices, and gives back its own.
    std::array<Eight, kMostFrames> before;
    std::copy_n(sound, frames, before.data());
    const Memory memoryBefore = memory;
    for (int mode = 0; mode < kNumFilterModes; ++mode) {
        if (std::ranges::find(m_modes, eFilterMode(mode)) == m_modes.end())
            continue;
        std::array<Eight, kMostFrames> filtered;
        std::copy_n(before.data(), frames, filtered.data());
        Memory memoryAfter = memoryBefore;
        run(eFilterMode(mode), filtered.data(), frames, memoryAfter, course);
        for (int voice = 0; voice < kNumLanes; ++voice) {
            if (m_modes[size_t(voice)] != mode)
                continue;
            for (int i = 0; i < frames; ++i)
                sound[i][voice] = filtered[size_t(i)][voice];
            for (size_t i = 0; i < memory.size(); ++i)
                memory[i][voice] = memoryAfter[i][voice];
        }
    }
}

void CSamplerFilter::Process(Eight* left, int frames, Eight* right, const Settings& settings)
{
    Course course;
    Eight end;
    warpedCutoff(settings.cutoff, m_sampleRate, course.g);
    warpedCutoff(settings.cutoffEnd, m_sampleRate, end);
    course.gStep = (end - course.g) / float(frames);
    course.resonance = 1 - kResonanceRange * settings.resonance;
    for (int voice = 0; voice < kNumLanes; ++voice)
        course.gain[voice] = m_isFat[size_t(voice)] ? 1.0F : 1.0F - settings.resonance[voice] / 2;

    // Drive
    constexpr float kClean = 0.1F;
    constexpr float kHardest = 8;
    constexpr float kNone = 1e-3F;
    Eight push;
    Eight makeUp;
    bool isClean = true;
    for (int voice = 0; voice < kNumLanes; ++voice) {
        push[voice] = std::max((settings.drive[voice] - kClean) / (1 - kClean) * kHardest, kNone);
        makeUp[voice] = std::sqrt(1 + push[voice]);
        isClean = isClean && push[voice] == kNone;
    }
    for (auto* sound : { left, right }) {
        if (sound && !isClean)
            saturate(sound, frames, push, makeUp);
    }
    filter(left, frames, m_left, course);
    if (right)
        filter(right, frames, m_right, course);
}
