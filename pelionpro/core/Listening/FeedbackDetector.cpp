#include "pelionpro/core/Listening/FeedbackDetector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>

namespace pelion {

namespace {

constexpr size_t kNumTones = 16;  // half a second
constexpr double kSilence = -200;
constexpr double kLoud = -20;
constexpr double kAlone = 25;    // decibels above all else
constexpr double kGrowth = 3;    // decibels in that time
constexpr double kSteady = 0.5;  // by which it may fall for a moment
constexpr size_t kWidth = 4;     // bins to each side that belong to a tone

constexpr size_t kSize = FeedbackDetector::kNumSamples;
using Spectrum = std::array<std::complex<float>, kSize>;

void transform(Spectrum& values)
{
    static const auto turns = [] {
        std::array<std::complex<float>, kSize / 2> turns;
        for (size_t i = 0; i < turns.size(); ++i)
            turns[i] = std::complex<float>(std::polar(1.0, -2 * std::numbers::pi * double(i) / double(kSize)));
        return turns;
    }();
    for (size_t i = 1, j = 0; i < kSize; ++i) {
        size_t bit = kSize / 2;
        for (; j & bit; bit /= 2)
            j ^= bit;
        j ^= bit;
        if (i < j)
            std::swap(values[i], values[j]);
    }
    for (size_t length = 2; length <= kSize; length *= 2) {
        for (size_t start = 0; start < kSize; start += length) {
            for (size_t i = 0; i < length / 2; ++i) {
                auto& low = values[start + i];
                auto& high = values[start + i + length / 2];
                const auto& turn = turns[i * (kSize / length)];
                const std::complex<float> turned(high.real() * turn.real() - high.imag() * turn.imag(),
                    high.real() * turn.imag() + high.imag() * turn.real());
                high = low - turned;
                low += turned;
            }
        }
    }
}

}  // namespace

FeedbackDetector::Tone FeedbackDetector::strongestTone(std::span<const float> samples) const
{
    Spectrum spectrum;
    for (size_t i = 0; i < kSize; ++i) {
        const double angle = 2 * std::numbers::pi * double(i) / double(kSize);
        spectrum[i] = samples[i] * float(0.5 - 0.5 * std::cos(angle));
    }
    transform(spectrum);
    std::array<double, kSize / 2> power {};
    for (size_t bin = 2; bin < power.size(); ++bin)  // without what never changes
        power[bin] = double(std::norm(spectrum[bin]));
    const auto strongest = size_t(std::ranges::max_element(power) - power.begin());
    double own = 0;
    double rest = 1e-12;
    for (size_t bin = 2; bin < power.size(); ++bin)
        (bin + kWidth >= strongest && bin <= strongest + kWidth ? own : rest) += power[bin];
    if (!std::isfinite(own) || !std::isfinite(rest) || 10 * std::log10(own / rest) < kAlone)
        return {strongest, kSilence};
    // A sine at full scale has 3/32 of the size's square.
    return {strongest, 10 * std::log10(own / (double(kSize) * double(kSize) * 3 / 32))};
}

bool FeedbackDetector::hear(std::span<const float> samples)
{
    if (samples.size() != kSize)
        return false;
    const auto tone = strongestTone(samples);
    const bool goesOn = !m_last.empty() && tone.decibels > kSilence && tone.bin + 1 >= m_last.back().bin
        && tone.bin <= m_last.back().bin + 1 && tone.decibels > m_last.back().decibels - kSteady;
    if (!goesOn)
        m_last.clear();
    m_last.push_back(tone);
    if (m_last.size() <= kNumTones)
        return false;
    m_last.pop_front();
    if (tone.decibels < kLoud || tone.decibels < m_last.front().decibels + kGrowth)
        return false;
    m_last.clear();
    return true;
}

}  // namespace pelion
