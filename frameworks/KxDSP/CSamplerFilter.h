// The filters of eight sampler voices, processed in parallel. Real-time safe; use it from one thread at a time.
#pragma once

#include <array>

#include "frameworks/KxDSP/Eight.h"

// The values are those of the sampler's filter type control.
enum eFilterMode { kLowPass12, kLowPass18, kLowPass24, kLowPass6, kBandPass, kHighPass };
constexpr int kNumFilterModes = 6;

class CSamplerFilter {
public:
    explicit CSamplerFilter(double sampleRate) : m_sampleRate(sampleRate) { m_isNew.fill(true); }

    // Low-pass filters lose bass with increasing resonance, unless `isFat` is set.
    void SetFilterMode(int voice, eFilterMode mode, bool isFat);
    // Resets the voice's filter state and settings.
    void Reset(int voice);
    // Call it when mono voices become stereo.
    void beginStereo();

    // All values range from 0 to 1.
    struct Settings {
        Eight cutoff;     // 20 Hz to 20 kHz
        Eight resonance;
        Eight drive;      // saturation; up to 0.1 there is no distortion
        Eight dry;        // share of the unfiltered sound, to switch the filter on and off without a click
    };
    // Filters in place. Settings are interpolated, and reached at the last frame. `right` is null if all voices are
    // mono.
    void Process(Eight* left, int frames, Eight* right, const Settings& settings);

private:
    // Coefficients of a linear second-order filter in state-space form: its two state variables and its output are
    // linear combinations of the previous state and the input.
    enum Coefficient {
        kFirstFromFirst,
        kFirstFromSecond,
        kFirstFromInput,
        kSecondFromFirst,
        kSecondFromSecond,
        kSecondFromInput,
        kOutputFromFirst,
        kOutputFromSecond,
        kOutputFromInput,
        kNumCoefficients
    };
    using Stage = std::array<Eight, kNumCoefficients>;
    struct Memory {
        Eight first;
        Eight second;
    };
    struct Mix;
    struct RunStage;
    struct RunMovingStage;

    static void setStage(Stage& stage, int voice, float g, float damping, const Mix& mix);
    static void setSimpleStage(Stage& stage, int voice, float g, float level);
    void take(const Settings& settings);
    void design(const Settings& settings);
    void saturate(Eight* sound, int frames, const Eight& drive) const;

    static constexpr int kNumStages = 2;
    double m_sampleRate;
    std::array<eFilterMode, kNumLanes> m_modes {};
    std::array<bool, kNumLanes> m_isFat {};
    std::array<bool, kNumLanes> m_isNew {};  // no settings were applied yet
    Settings m_settings;                     // settings of the last call
    bool m_hasModes = false;                 // false if a mode has changed since the last call
    bool m_hasSecondStage = false;
    std::array<Stage, kNumStages> m_stages;
    std::array<Stage, kNumStages> m_stagesBefore;
    std::array<Memory, kNumStages> m_left;
    std::array<Memory, kNumStages> m_right;
};
