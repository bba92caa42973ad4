/*
 * Builds tables of windowed sinc weights and applies them to a run of input samples. forRatio()
 * picks one of four filters, each built on first use, and at() blends two neighbouring rows of its
 * table. A row holds the weights for one place between two input samples and adds up to 1, so that
 * a constant signal keeps its level. Tables are not changed after construction, so converters can
 * share them.
 */
#include "kxaudioengine/Engine/Devices/ResamplingFilter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

constexpr Long kPlaces = 256;     // linear interpolation between them is precise to -95 dB
constexpr Long kLanes = 8;        // for the processor's vector instructions
constexpr Long kTaps = 64;        // when the output has the higher rate
constexpr double kSteepness = 9;  // of the Kaiser window

// The modified Bessel function of order 0.
double bessel(double x)
{
    double sum = 1;
    double term = 1;
    // Each term is the previous one times (x / 2i) squared. For x = 0 the second term is already
    // 0, and the result is 1.
    for (int i = 1; term > sum * 1e-12; ++i) {
        term *= (x / (2 * i)) * (x / (2 * i));
        sum += term;
    }
    return sum;
}

double sinc(double x) { return x == 0 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

}  // namespace

const ResamplingFilter& ResamplingFilter::forRatio(double ratio)
{
    constexpr double tolerance = 1.002;  // of clocks
    // The tolerance keeps a ratio such as 1.001, from two clocks that differ slightly, on the
    // filter for equal rates. A ratio of 2 is above 1.091 and gets the filter for 2.18, which cuts
    // off a little lower than needed.
    if (ratio <= tolerance) {
        static const ResamplingFilter up(1);
        return up;
    }
    if (ratio <= 48000.0 / 44100 * tolerance) {
        static const ResamplingFilter down(48000.0 / 44100);
        return down;
    }
    if (ratio <= 96000.0 / 44100 * tolerance) {
        static const ResamplingFilter toHalf(96000.0 / 44100);
        return toHalf;
    }
    static const ResamplingFilter toQuarter(192000.0 / 44100);
    return toQuarter;
}

// The taps grow with the ratio, in whole groups of kLanes: 48000 / 44100 gives 69.7, rounded up to
// 72. The extra row for place 1 lets at() read a following row for the last index.
ResamplingFilter::ResamplingFilter(double ratio)
    : m_taps(std::min(Long(std::ceil(kTaps * ratio / kLanes)) * kLanes, kMostTaps)),
      m_weights(size_t(m_taps * (kPlaces + 1)))
{
    const double reach = m_taps / 2;
    for (Long place = 0; place <= kPlaces; ++place) {
        float* const weights = &m_weights[size_t(place * m_taps)];
        double sum = 0;
        std::array<double, kMostTaps> exact {};
        for (Long i = 0; i < m_taps; ++i) {
            // At whole distances an unlimited sinc function is exactly 0, so that samples can pass unchanged.
            const double distance = i - center() - double(place) / kPlaces;
            const bool isOther = ratio == 1 && distance != 0 && distance == std::floor(distance);
            // The farthest tap is exactly `reach` away, where the root is 0; the maximum keeps
            // rounding from making it negative. The window needs no scaling of its own, as the row
            // is divided by its sum.
            const double window = bessel(kSteepness * std::sqrt(std::max(1 - std::pow(distance / reach, 2), 0.0)));
            exact[size_t(i)] = isOther ? 0 : sinc(distance / ratio) * window;
            sum += exact[size_t(i)];
        }
        std::transform(exact.begin(), exact.begin() + m_taps, weights, [=](double each) { return float(each / sum); });
    }
}

float ResamplingFilter::at(const float* samples, double place) const
{
    const double row = place * kPlaces;
    // Place 0.3 is row 76.8: index 76, share 0.8. Place 1 would be row 256, so the limit turns it
    // into index 255 with share 1.
    const auto index = std::min(Long(row), kPlaces - 1);
    const auto share = float(row - index);
    const float* const before = &m_weights[size_t(index * m_taps)];
    const float* const after = before + m_taps;
    std::array<float, kLanes> sums {};
    // Relies on m_taps being a multiple of kLanes, as the constructor ensures.
    for (Long i = 0; i < m_taps; i += kLanes) {
        for (Long lane = 0; lane < kLanes; ++lane) {
            const Long tap = i + lane;
            sums[size_t(lane)] += samples[tap] * (before[tap] + share * (after[tap] - before[tap]));
        }
    }
    return ((sums[0] + sums[1]) + (sums[2] + sums[3])) + ((sums[4] + sums[5]) + (sums[6] + sums[7]));
}
