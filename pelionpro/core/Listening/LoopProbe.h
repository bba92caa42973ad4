// Tells a howling loudspeaker from a steady tone that somebody plays, whatever their levels. While it runs, the input
// reaches the strips alternately with and without a delay of a few samples, which nobody hears. Between loudspeaker and
// microphone a whole number of periods has to fit into the way round. So a howl gets lower with the delay, and higher
// without it; other tones don't follow.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace pelion {

class LoopProbe {
public:
    static constexpr size_t kNumSamples = 8192;

    // Starts with a tone that has been steady for at least kNumSamples. Its frequency is in periods per sample.
    void start(double frequency);
    bool isRunning() const { return m_frequency > 0; }
    // The delay that the input is to have now, in samples.
    int delay() const { return m_tones.size() % 2 ? m_delay : 0; }
    // Call it 30 times a second with the latest samples of the input before the delay. Returns true if the tone turns
    // out to be a howl.
    bool hear(std::span<const float> samples);

private:
    struct Tone {
        double bin = 0;  // its frequency
        double level = 0;
    };
    static Tone strongestNear(std::span<const float> samples, double bin);
    // The number of the latest steps in which the tone has followed the delay.
    size_t numFollowing() const;

    double m_frequency = 0;
    bool m_isGentle = false;
    int m_delay = 0;
    int m_numCalls = 0;         // since the delay has changed
    std::vector<Tone> m_tones;  // without the delay, with it, and so on
};

}  // namespace pelion
