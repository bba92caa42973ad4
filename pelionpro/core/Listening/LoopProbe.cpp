#include "pelionpro/core/Listening/LoopProbe.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>

#include "pelionpro/core/Listening/HannPeak.h"

namespace pelion {

namespace {

// In samples. A long delay can move a howl to another resonance of the room, and a short one hardly moves it if the way
// round is long. So they take turns.
constexpr int kLongestDelay = 10;
constexpr int kLongestGentleDelay = 5;
// The duration of each step, in calls: the change of the delay, the way round, and then kNumSamples. They differ, so
// that no chorus or slow vibrato keeps time with them.
constexpr std::array kSteps {9, 10, 9, 10, 9, 18, 19, 11};
// A howl follows in this number of steps in a row. Before, it may still be settling, most of all if there is reverb.
constexpr size_t kNumFollowing = 7;  // a singer's pitch hardly ever does so by chance
constexpr size_t kNumSettling = kSteps.size() - kNumFollowing;
constexpr double kSmallestStep = 0.03;  // bins
constexpr double kLargestFall = 0.75;   // of the level: a howl stays as loud as the loudspeaker can be
constexpr double kEvenness = 0.5;       // the smallest step, compared to the largest

}  // namespace

LoopProbe::Tone LoopProbe::strongestNear(std::span<const float> samples, double bin)
{
    constexpr size_t reach = 8;
    std::array<std::complex<double>, 2 * reach + 3> values;
    const double first = std::max(std::round(bin) - double(reach) - 1, 0.0);
    for (size_t i = 0; i < values.size(); ++i) {
        const auto turn = std::polar(1.0, -2 * std::numbers::pi * (first + double(i)) / double(samples.size()));
        std::complex<double> angle = 1;
        for (const float sample : samples) {
            values[i] += double(sample) * angle;
            angle = {angle.real() * turn.real() - angle.imag() * turn.imag(),
                angle.real() * turn.imag() + angle.imag() * turn.real()};
        }
    }
    std::array<double, 2 * reach + 1> levels {};
    for (size_t i = 0; i < levels.size(); ++i)  // a Hann window
        levels[i] = std::abs(values[i + 1] - (values[i] + values[i + 2]) / 2.0);
    const auto strongest = size_t(std::max_element(levels.begin() + 1, levels.end() - 1) - levels.begin());
    if (!(levels[strongest] > 0))
        return {};
    const double offset = offsetOfPeak(levels[strongest - 1], levels[strongest], levels[strongest + 1]);
    return {first + 1 + double(strongest) + offset, levels[strongest]};
}

void LoopProbe::start(double frequency)
{
    m_frequency = frequency;
    m_isGentle = !m_isGentle;
    const double periods = m_isGentle ? 0.06 : 0.125;
    m_delay = std::clamp(int(std::lround(periods / frequency)), 1, m_isGentle ? kLongestGentleDelay : kLongestDelay);
    m_numCalls = 0;
    m_tones.clear();
}

bool LoopProbe::hear(std::span<const float> samples)
{
    if (!isRunning() || (!m_tones.empty() && ++m_numCalls < kSteps[m_tones.size() - 1]))
        return false;
    m_numCalls = 0;
    m_tones.push_back(strongestNear(samples, m_frequency * double(samples.size())));
    const size_t following = numFollowing();
    const size_t others = m_tones.size() - 1 - following;
    if (following == kNumFollowing || others > kNumSettling)
        m_frequency = 0;
    return following == kNumFollowing;
}

size_t LoopProbe::numFollowing() const
{
    double smallest = INFINITY;
    double largest = 0;
    size_t number = 0;
    for (size_t i = m_tones.size() - 1; i > 0; --i, ++number) {
        const double step = (m_tones[i].bin - m_tones[i - 1].bin) * (i % 2 ? -1 : 1);
        smallest = std::min(smallest, step);
        largest = std::max(largest, step);
        if (smallest < kSmallestStep || smallest < kEvenness * largest
            || m_tones[i].level < kLargestFall * m_tones[i - 1].level)
            break;
    }
    return number;
}

}  // namespace pelion
