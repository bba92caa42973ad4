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
    explicit CSamplerFilter(double sampleRate) : m_sampleRate(sampleRate) {}

    // A low-pass filter loses bass as its resonance grows, unless it is fat.
    void SetFilterMode(int voice, eFilterMode mode, bool isFat);
    // Forgets the voice's sound.
    void Reset(int voice);
    // Before voices that had one channel go on with two.
    void beginStereo() { m_right = m_left; }

    // All from 0 to 1.
    struct Settings {
        Eight cutoff {};     // 20 Hz to 20 kHz, when the frames begin
        Eight cutoffEnd {};  // and when they end
        Eight resonance {};
        Eight drive {};      // how hard the sound is driven into saturation; up to 0.1 it stays clean
    };
    // Filters at most kMostFrames in place. `right` is null when no voice has a second channel.
    static constexpr int kMostFrames = 512;
    void Process(Eight* left, int frames, Eight* right, const Settings& settings);

private:
    // What the two stages remember of one channel.
    using Memory = std::array<Eight, 4>;
    struct Course;
    template <eFilterMode Mode>
    static void run(Eight* sound, int frames, Memory& memory, const Course& course);
    static void run(eFilterMode mode, Eight* sound, int frames, Memory& memory, const Course& course);
    void filter(Eight* sound, int frames, Memory& memory, const Course& course) const;

    double m_sampleRate;
    std::array<eFilterMode, kNumLanes> m_modes {};
    std::array<bool, kNumLanes> m_isFat {};
    Memory m_left {};
    Memory m_right {};
};
