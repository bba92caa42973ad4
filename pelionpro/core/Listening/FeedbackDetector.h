// Tells a whistle of feedback from music: one tone with nothing beside it, which grows by itself.
#pragma once

#include <deque>
#include <span>
#include <vector>

namespace pelion {

class FeedbackDetector {
public:
    // Each part that it gets is so long, and comes about 30 times a second. Parts may overlap.
    static constexpr size_t kNumSamples = 2048;

    // True when the last half second, up to this part, was feedback. Afterwards it begins anew.
    bool hear(std::span<const float> samples);

private:
    struct Tone {
        size_t bin = 0;       // of the spectrum
        double decibels = 0;  // of full scale; far below when it is not alone
    };
    Tone strongestTone(std::span<const float> samples) const;

    std::deque<Tone> m_last;
};

}  // namespace pelion
