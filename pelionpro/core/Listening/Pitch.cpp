#include "pelionpro/core/Listening/Pitch.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>
#include <utility>
#include <vector>

namespace pelion {

namespace {

constexpr double kLowest = 26.7;  // half a semitone below the lowest A
constexpr double kHighest = 4310;     // half a semitone above the highest C of a piano
constexpr float kQuietest = 0.0005F;  // of full scale

// Dot product, with separate partial sums so that the compiler can vectorise it.
float dot(const float* a, const float* b, size_t count)
{
    constexpr size_t width = 16;
    float sums[width] {};
    size_t i = 0;
    for (; i + width <= count; i += width) {
        for (size_t lane = 0; lane < width; ++lane)
            sums[lane] += a[i + lane] * b[i + lane];
    }
    float sum = std::accumulate(std::begin(sums), std::end(sums), 0.0F);
    for (; i < count; ++i)
        sum += a[i] * b[i];
    return sum;
}

// Normalised autocorrelation of the sound, up to 1. The ends are windowed, as a truncated period would otherwise shift
// the result.
class Likeness {
public:
    Likeness(std::span<const float> samples, size_t longest) : m_samples(samples), m_longest(longest)
    {
        const size_t count = samples.size() - longest;
        for (size_t i = 0; i < count; ++i) {
            const double angle = 2 * std::numbers::pi * (double(i) + 0.5) / double(count);
            m_weights.push_back(float(0.5 - 0.5 * std::cos(angle)));
            m_weighted.push_back(m_weights.back() * samples[i]);
        }
        for (const float sample : samples)
            m_squares.push_back(sample * sample);
        m_energy = dot(m_weights.data(), m_squares.data(), count);
    }

    double at(size_t lag) const
    {
        const double common = double(dot(m_weighted.data(), m_samples.data() + lag, m_weights.size()));
        if (common <= 0)  // negative correlations are not needed exactly
            return common < 0 ? -1 : 0;
        return 2 * common / double(m_energy + dot(m_weights.data(), m_squares.data() + lag, m_weights.size()));
    }
    size_t longest() const { return m_longest; }

private:
    std::span<const float> m_samples;
    size_t m_longest;
    std::vector<float> m_weights;
    std::vector<float> m_weighted;  // the samples
    std::vector<float> m_squares;
    float m_energy = 0;
};

struct Peak {
    double lag = 0;
    double height = 0;
};

// The vertex of the parabola through three neighbours, of which the middle one is the highest.
Peak peakOf(double before, double middle, double after, double lag)
{
    const double curve = before - 2 * middle + after;
    const double shift = curve < 0 ? std::clamp((before - after) / (2 * curve), -0.5, 0.5) : 0;
    return {lag + shift, middle - (before - after) * shift / 4};
}

std::vector<float> lowerRate(std::span<const float> samples, size_t factor)
{
    // Averages twice, to suppress aliasing at the lower rate.
    std::vector<float> result;
    for (size_t i = 0; i + 2 * factor <= samples.size(); i += factor) {
        float sum = 0;
        for (size_t j = 0; j < 2 * factor; ++j)
            sum += samples[i + j] * float(j < factor ? j + 1 : 2 * factor - j);
        result.push_back(sum / float(factor * (factor + 1)));
    }
    return result;
}

// Returns the highest peak near that lag.
Peak peakNear(const Likeness& likeness, double lag, double reach)
{
    const auto first = size_t(std::max(lag - reach, 2.0));
    const auto last = std::min(size_t(lag + reach) + 1, likeness.longest() - 1);
    std::vector<double> values;
    for (size_t i = first - 1; i <= last + 1; ++i)
        values.push_back(likeness.at(i));
    const auto highest = size_t(std::max_element(values.begin() + 1, values.end() - 1) - values.begin());
    return peakOf(values[highest - 1], values[highest], values[highest + 1], double(first - 1 + highest));
}

// Returns possible periods of the sound, shortest first. Works at a reduced sample rate to save time.
std::vector<Peak> possiblePeriods(std::span<const float> samples, double rate)
{
    const auto longest = size_t(rate / kLowest) + 2;
    std::vector<Peak> peaks;
    if (samples.size() < longest + 16)
        return peaks;
    const Likeness likeness(samples, longest);
    double before = 1;
    double middle = likeness.at(1);
    bool hasFallen = middle < 0;  // skips the initial peak at lag 0
    for (size_t lag = 2; lag <= longest; ++lag) {
        const double after = likeness.at(lag);
        if (hasFallen && middle > 0 && middle >= before && middle > after)
            peaks.push_back(peakOf(before, middle, after, double(lag - 1)));
        hasFallen = hasFallen || after < 0;
        before = std::exchange(middle, after);
    }
    return peaks;
}

// At the lower rate, some very short periods are mistaken for multiples of them. Returns the best matching fraction of
// `period`.
Peak shortPeriodIn(const Peak& period, const Likeness& likeness, double rate)
{
    constexpr double highestOfLowerRate = 2000;
    const double longest = rate / highestOfLowerRate;
    Peak best;
    // Skip the initial peak at lag 0: only peaks after the first negative correlation count.
    size_t unlike = 3;
    while (double(unlike) < longest && likeness.at(unlike) >= 0)
        unlike += 3;
    const auto lagOf = [&](double parts) { return period.lag / parts; };
    for (double parts = std::floor(lagOf(rate / kHighest)); parts > 1 && lagOf(parts) < longest; --parts) {
        if (lagOf(parts) < double(unlike))
            continue;
        if (const auto part = peakNear(likeness, lagOf(parts), 1); part.height > best.height)
            best = part;
    }
    return best;
}

double periodOf(std::span<const float> samples, double rate)
{
    constexpr double leastOfTone = 0.8;
    constexpr double asHigh = 0.9;
    constexpr double perhapsAsHigh = 0.5;  // tolerance for peaks that lie between the samples of the lower rate
    const auto factor = size_t(std::max(std::lround(rate / 11025), 1L));
    const auto peaks = possiblePeriods(lowerRate(samples, factor), rate / double(factor));
    const auto highest = std::ranges::max_element(peaks, {}, &Peak::height);
    if (highest == peaks.end())
        return 0;
    const Likeness likeness(samples, samples.size() / 2);
    const auto atFullRate = [&](const Peak& peak) {
        return peakNear(likeness, peak.lag * double(factor), double(factor));
    };
    auto period = atFullRate(*highest);
    if (period.height < leastOfTone)
        return 0;
    // Prefer the shortest period that matches about as well: longer ones are its multiples.
    for (auto peak = peaks.begin(); peak != highest; ++peak) {
        if (peak->height < perhapsAsHigh * highest->height)
            continue;
        if (const auto shorter = atFullRate(*peak); shorter.height >= asHigh * period.height) {
            period = shorter;
            break;
        }
    }
    if (const auto shorter = shortPeriodIn(period, likeness, rate); shorter.height >= asHigh * period.height)
        period = shorter;
    // Increase the precision by measuring over several periods, twice as many in each step.
    for (double count = 2; count * period.lag + 3 < double(likeness.longest()); count *= 2) {
        const auto several = peakNear(likeness, count * period.lag, 1.5);
        if (several.height < 0.5)  // the sound has changed by then
            break;
        period.lag = several.lag / count;
    }
    return period.lag;
}

// Returns the fraction of the sound's power that is in a sine of this frequency.
double shareOf(double frequency, std::span<const float> samples, double rate)
{
    const double turn = 2 * std::numbers::pi;
    const auto step = std::polar(1.0, -turn * frequency / rate);
    const auto windowStep = std::polar(1.0, turn / double(samples.size()));
    std::complex<double> phase = 1, window = 1, sum = 0;
    double power = 0;
    for (const float sample : samples) {
        const double weighted = (1 - window.real()) * sample;
        sum += weighted * phase;
        power += weighted * sample;
        phase *= step;
        window *= windowStep;
    }
    return 2 * std::norm(sum) / (power * double(samples.size()));
}

// A chord repeats like a much lower tone, but contains neither its fundamental nor its octave.
bool isChord(double frequency, std::span<const float> samples, double rate)
{
    constexpr double least = 1e-4;
    return shareOf(frequency, samples, rate) < least && shareOf(2 * frequency, samples, rate) < least;
}

}  // namespace

double pitchOf(std::span<const float> samples, double rate)
{
    // Higher sample rates do not increase the precision.
    const auto factor = size_t(std::max(std::lround(rate / 48000), 1L));
    auto heard = factor > 1 ? lowerRate(samples, factor) : std::vector<float>(samples.begin(), samples.end());
    const float mean = heard.empty() ? 0 : std::accumulate(heard.begin(), heard.end(), 0.0F) / float(heard.size());
    if (heard.empty() || !std::isfinite(mean))
        return 0;
    for (float& sample : heard)
        sample -= mean;
    if (std::sqrt(dot(heard.data(), heard.data(), heard.size()) / float(heard.size())) < kQuietest)
        return 0;
    const double period = periodOf(heard, rate / double(factor));
    const double frequency = period > 0 ? rate / double(factor) / period : 0;
    const bool isTone =
        frequency >= kLowest && frequency <= kHighest && !isChord(frequency, heard, rate / double(factor));
    return isTone ? frequency : 0;
}

}  // namespace pelion
