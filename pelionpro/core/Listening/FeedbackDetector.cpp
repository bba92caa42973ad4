#include "pelionpro/core/Listening/FeedbackDetector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>
#include <ranges>

#include "pelionpro/core/Listening/HannPeak.h"

namespace pelion {

namespace {

constexpr double kSilence = -200;
constexpr double kLoud = -20;
constexpr double kAlone = 25;  // dB above all other sound
constexpr size_t kWidth = 4;   // bins on each side that belong to a tone

// Feedback grows by a constant number of dB per block. The higher the loop gain, the sooner it reaches the limit. What
// grows more slowly can also be an organ's flute whose swell pedal opens: a LoopProbe finds out.
constexpr struct {
    size_t numBlocks;
    double decibels;
} kGrowths[] {{16, 12}, {8, 10}, {4, 20}};
constexpr double kEvenness = 0.35;   // minimum part of the growth in each half of the blocks
constexpr double kTenCents = 0.006;  // maximum frequency deviation; no musician holds a tone as steadily

constexpr size_t kNumLimited = FeedbackDetector::kMostCallsAtLimit;
constexpr float kLimit = 0.98F;
constexpr double kShareAtLimit = 0.8;       // of the samples
constexpr double kAloneWithOvertones = 15;  // in dB

// A tone that may be feedback, whatever else is heard: what the room adds to it makes its frequency waver.
constexpr size_t kNumSteady = 15;  // half a second
constexpr double kAudible = -40;
constexpr double kLargestWaver = 0.5;  // bins
constexpr double kWaverOfHighTones = 0.01;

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

FeedbackDetector::Tone FeedbackDetector::strongestTone(std::span<const float> samples)
{
    Spectrum spectrum;
    for (size_t i = 0; i < kSize; ++i) {
        const double angle = 2 * std::numbers::pi * double(i) / double(kSize);
        spectrum[i] = samples[i] * float(0.5 - 0.5 * std::cos(angle));
    }
    transform(spectrum);
    std::array<double, kSize / 2> power {};
    for (size_t bin = 2; bin < power.size(); ++bin)  // skip the DC component
        power[bin] = double(std::norm(spectrum[bin]));
    const auto strongest = size_t(std::ranges::max_element(power) - power.begin());
    if (strongest < 2 || strongest + 1 == power.size())
        return {.decibels = kSilence};

    const double below = std::sqrt(power[strongest - 1]);
    const double above = std::sqrt(power[strongest + 1]);
    const double bin = double(strongest) + offsetOfPeak(below, std::sqrt(power[strongest]), above);

    double own = 0;
    double overtones = 0;  // odd overtones, which clipping adds
    double rest = 1e-12;
    for (size_t i = 2; i < power.size(); ++i) {
        const double nearestOdd = 2 * std::round((double(i) / bin - 1) / 2) + 1;
        if (i + kWidth >= strongest && i <= strongest + kWidth)
            own += power[i];
        else if (std::abs(double(i) - nearestOdd * bin) < 2.5)
            overtones += power[i];
        else
            rest += power[i];
    }
    if (!std::isfinite(own + overtones + rest))
        return {.decibels = kSilence};
    const auto decibels = [](double ratio) { return 10 * std::log10(ratio); };
    const bool isLimited = std::ranges::any_of(samples, [](float sample) { return std::abs(sample) > kLimit; });
    return {
        .bin = bin,
        .decibels = decibels(own / (double(kSize) * double(kSize) * 3 / 32)),  // relative to a full-scale sine
        .isPure = decibels(own / (overtones + rest)) >= kAlone,
        .isLimited = isLimited && decibels((own + overtones) / rest) >= kAloneWithOvertones,
    };
}

bool FeedbackDetector::isSteady(size_t numTones) const
{
    const auto [lowest, highest] = std::minmax_element(
        m_last.end() - ptrdiff_t(numTones), m_last.end(), [](const Tone& a, const Tone& b) { return a.bin < b.bin; });
    constexpr double accuracy = 0.03;
    return highest->bin - lowest->bin < kTenCents * highest->bin + accuracy;
}

bool FeedbackDetector::hasGrown(size_t numBlocks, double decibels) const
{
    if (m_last.size() <= numBlocks || m_last.back().decibels < kLoud)
        return false;
    const auto first = m_last.end() - ptrdiff_t(numBlocks) - 1;
    const double growth = m_last.back().decibels - first->decibels;
    const double firstHalf = first[ptrdiff_t(numBlocks) / 2].decibels - first->decibels;
    // The beats of two steady tones grow like that, too, but only after they have become softer.
    const auto wasLouder = [first](const Tone& tone) {
        return tone.decibels > first->decibels + 1 && std::abs(tone.bin - first->bin) < 1;
    };
    return growth >= decibels && std::none_of(m_last.begin(), first, wasLouder) && firstHalf >= kEvenness * growth
        && firstHalf <= (1 - kEvenness) * growth && isSteady(numBlocks + 1)
        && std::all_of(first, m_last.end(), [](const Tone& tone) { return tone.isPure; });
}

// With a very high loop gain, feedback reaches the limit within a few blocks and stays there.
bool FeedbackDetector::isStuckAtLimit() const
{
    return m_last.size() == kNumLimited && isSteady(kNumLimited)
        && std::ranges::all_of(m_last, [](const Tone& tone) { return tone.isLimited; });
}

int FeedbackDetector::callsAtLimit() const
{
    const auto end = std::find_if(m_last.rbegin(), m_last.rend(), [](const Tone& tone) { return !tone.isLimited; });
    return int(end - m_last.rbegin());
}

double FeedbackDetector::steadyTone() const
{
    if (m_last.size() < kNumSteady)
        return 0;
    double sum = 0;
    const std::ranges::subrange latest(m_last.end() - ptrdiff_t(kNumSteady), m_last.end());
    for (const auto& tone : latest)
        sum += tone.bin;
    const double mean = sum / double(kNumSteady);
    const bool isSteady = std::ranges::all_of(latest, [mean](const Tone& tone) {
        return tone.decibels > kAudible && std::abs(tone.bin - mean) < kLargestWaver + kWaverOfHighTones * mean;
    });
    return isSteady ? mean / double(kSize) : 0;
}

bool FeedbackDetector::standsAtLimit() const
{
    return m_last.size() == kNumLimited
        && std::ranges::all_of(m_last, [](const Tone& tone) { return tone.standsAtLimit; });
}

bool FeedbackDetector::repeatsExactly(std::span<const float> samples)
{
    constexpr size_t window = 8192;
    constexpr size_t shortestLoop = 240;  // samples
    const auto last = samples.last(window);
    const auto differ = [](float a, float b) { return (a < 0) != (b < 0); };
    size_t numCrossings = 0;
    for (size_t i = 1; i < window; ++i)
        numCrossings += differ(last[i], last[i - 1]);
    // A loop is a whole number of samples long. The periods of a tone hardly ever are, so their signs change a little
    // earlier or later each time.
    for (size_t distance = 8; distance <= samples.size() - window; ++distance) {
        const auto before = samples.subspan(samples.size() - window - distance, window);
        size_t numErrors = 0;
        for (size_t i = 0; i < window && 2 * numErrors <= numCrossings; ++i)
            numErrors += differ(last[i], before[i]);
        if (2 * numErrors <= numCrossings)
            return distance >= shortestLoop && 50 * numErrors <= numCrossings;
    }
    return false;
}

bool FeedbackDetector::hear(std::span<const float> samples)
{
    if (samples.size() != kSize)
        return false;
    m_last.push_back(strongestTone(samples));
    const auto numAtLimit = std::ranges::count_if(samples, [](float sample) { return std::abs(sample) > kLimit; });
    m_last.back().standsAtLimit = double(numAtLimit) > kShareAtLimit * double(kSize);
    if (m_last.size() > kNumLimited)
        m_last.pop_front();
    const bool isFeedback = isStuckAtLimit() || std::ranges::any_of(kGrowths, [this](const auto& growth) {
        return hasGrown(growth.numBlocks, growth.decibels);
    });
    if (isFeedback)
        m_last.clear();
    return isFeedback;
}

}  // namespace pelion
