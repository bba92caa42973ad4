// The filters of eight sampler voices, which are filtered side by side. Used by one thread at a time; nothing in it
// allocates or locks.
#pragma once

#include <array>

#include "frameworks/KxDSP/Eight.h"

// The numbers are those of the sampler's control.
enum eFilterMode { kLowPass12, kLowPass18, kLowPass24, kLowPass6, kBandPass, kHighPass };
constexpr int kNumFilterModes = 6;

class CSamplerFilter {
public:
    explicit CSamplerFilter(double sampleRate) : m_sampleRate(sampleRate) { m_isNew.fill(true); }

    // A low-pass filter loses bass as its resonance grows, unless it is fat.
    void SetFilterMode(int voice, eFilterMode mode, bool isFat);
    // Forgets the voice's sound and settings.
    void Reset(int voice);
    // Before voices that had one channel go on with two.
    void beginStereo();

    // All from 0 to 1.
    struct Settings {
        Eight cutoff;     // 20 Hz to 20 kHz
        Eight resonance;
        Eight drive;      // how hard the sound is driven into saturation; up to 0.1 it stays clean
    };
    // Filters in place. The settings are reached with the last frame. `right` is null when no voice has a second
    // channel.
    void Process(Eight* left, int frames, Eight* right, const Settings& settings);

private:
    // A linear filter of second order. It remembers two numbers; these and its output are sums of what it remembered
    // and hears.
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
    static void saturate(Eight* sound, int frames, const Eight& drive);

    static constexpr int kNumStages = 2;
    double m_sampleRate;
    std::array<eFilterMode, kNumLanes> m_modes {};
    std::array<bool, kNumLanes> m_isFat {};
    std::array<bool, kNumLanes> m_isNew {};  // has had no settings yet
    Settings m_settings;                     // of the last call
    bool m_hasModes = false;                 // no mode has changed since then
    bool m_hasSecondStage = false;
    std::array<Stage, kNumStages> m_stages;
    std::array<Stage, kNumStages> m_stagesBefore;
    std::array<Memory, kNumStages> m_left;
    std::array<Memory, kNumStages> m_right;
};
