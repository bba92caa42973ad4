// Distinguishes acoustic feedback from music: a single tone without others that grows steadily.
#pragma once

#include <deque>
#include <span>
#include <vector>

namespace pelion {

class FeedbackDetector {
public:
    // Length of the blocks for hear(), which is called about 30 times a second. Blocks may overlap.
    static constexpr size_t kNumSamples = 2048;

    // Analyses a block. Returns true if the last half second was feedback; then the detector resets.
    bool hear(std::span<const float> samples);

private:
    struct Tone {
        size_t bin = 0;       // spectrum bin of the loudest tone
        double decibels = 0;  // its level in dBFS; very low if there are other tones
    };
    Tone strongestTone(std::span<const float> samples) const;

    std::deque<Tone> m_last;
};

}  // namespace pelion
