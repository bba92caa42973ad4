// Distinguishes feedback from music. Between loudspeaker and microphone it is a single steady tone that grows evenly,
// or that stays at the limit of the input for a second. Through an interface's loopback channel, any sound stays at the
// limit and repeats exactly, which no singer or instrument does. Whether any other steady tone is feedback, a LoopProbe
// finds out.
#pragma once

#include <deque>
#include <span>
#include <vector>

namespace pelion {

class FeedbackDetector {
public:
    // Length of the blocks for hear(), which is called about 30 times a second. Blocks may overlap.
    static constexpr size_t kNumSamples = 2048;

    // Analyses a block. Returns true if there is feedback; then the detector resets.
    bool hear(std::span<const float> samples);
    // The frequency of a tone that has been steady for half a second, in periods per sample; 0 if there is none.
    double steadyTone() const;
    // The number of the latest calls of hear() in which the tone was at the limit. After kMostCallsAtLimit, hear() has
    // decided whether it is a howl.
    static constexpr int kMostCallsAtLimit = 30;
    int callsAtLimit() const;
    // Whether nearly all samples of the last second were at the limit. Then repeatsExactly() tells if it is feedback.
    bool standsAtLimit() const;
    // Analyses the latest kNumRepeating samples.
    static constexpr size_t kNumRepeating = 32768;
    static bool repeatsExactly(std::span<const float> samples);

private:
    struct Tone {
        double bin = 0;              // frequency as a fractional bin number
        double decibels = 0;         // in dBFS
        bool isPure = false;         // no other sound is present
        bool isLimited = false;      // at full scale, with no overtones except those of clipping
        bool standsAtLimit = false;  // nearly all samples are at full scale
    };
    static Tone strongestTone(std::span<const float> samples);
    bool isSteady(size_t numTones) const;
    bool hasGrown(size_t numBlocks, double decibels) const;
    bool isStuckAtLimit() const;

    std::deque<Tone> m_last;  // at most one second
};

}  // namespace pelion
