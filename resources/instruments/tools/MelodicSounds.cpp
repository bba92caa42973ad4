#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <random>

#include "Sounds.h"

namespace sounds {
namespace {

constexpr double twoPi = 2 * std::numbers::pi;

double frequencyOf(int key) { return 440 * std::exp2((key - 69) / 12.0); }

// Low notes sound softer than high notes at the same level, so the level depends on the key.
void setLevel(Samples& samples, size_t numMeasured, double level, int key)
{
    double power = 0;
    for (size_t i = 0; i < numMeasured; ++i)
        power += double(samples[i]) * samples[i];
    const double tilt = std::exp2((60 - key) / 60.0);
    const auto gain = float(level * std::clamp(tilt, 0.6, 1.25) / std::sqrt(power / double(numMeasured)));
    for (float& sample : samples)
        sample *= gain;
}

}  // namespace

// ---- An electric piano: a tine that swings before a pickup ---------------------------------------------------------

// The further the tine swings, the more the pickup distorts its waveform. So loud notes have strong overtones, which
// decay faster than the fundamental.
Samples tine(int key, bool isHard)
{
    const double frequency = frequencyOf(key);
    const double ringing = std::clamp(1.7 * std::exp2((60 - key) / 20.0), 0.35, 2.6);  // decay time in seconds
    const double bend = (isHard ? 0.72 : 0.34) * std::clamp(std::exp2((60 - key) / 36.0), 0.35, 1.2);
    const double chime = (isHard ? 0.16 : 0.05) * std::clamp(std::exp2((key - 60) / 40.0), 0.6, 1.2);
    const int numOvertones = std::clamp(int(0.4 * rate / frequency), 1, 16);
    const auto spread = std::polar(1.0, 2.4);  // phase offset: overtones in phase would add up to a sharp peak
    constexpr double chimeRatio = 6.267;       // the second mode of a rod that is held at one end
    const bool hasChime = chimeRatio * frequency < 0.4 * rate;

    Samples samples(size_t(4.5 * ringing * rate));
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = double(i) / rate;
        const double swing = 0.7 * std::exp(-time / ringing) + 0.3 * std::exp(-6 * time / ringing);
        auto step = std::polar(bend * swing, twoPi * frequency * time);
        auto overtone = step;
        double sum = 0;
        for (int k = 1; k <= numOvertones; ++k, step *= spread, overtone *= step)
            sum += overtone.imag();
        sum /= bend;
        if (hasChime)
            sum += chime * std::exp(-12 * time / ringing) * std::sin(twoPi * chimeRatio * frequency * time);
        const double begin = std::min(time / 0.002, 1.0);
        const double end = std::min(3 * (1 - double(i) / double(samples.size())), 1.0);
        samples[i] = float(sum * begin * begin * end * end);
    }
    setLevel(samples, size_t(0.3 * rate), 0.17, key);
    return samples;
}

// ---- A bass: a string that is plucked near its end -----------------------------------------------------------------

// The plucking position determines the levels of the overtones, and the string damps high ones first. A hard finger
// produces more of them.
Samples pluck(int key, bool isHard)
{
    const double frequency = frequencyOf(key);
    const double ringing = std::clamp(1.5 * std::exp2((40 - key) / 24.0), 0.6, 2.2);  // seconds
    const double place = isHard ? 0.16 : 0.22;
    const double darkness = (isHard ? 1.9 : 2.4) + std::max(key - 60, 0) / 30.0;
    const int numOvertones = std::clamp(int(5000 / frequency), 1, 40);
    Samples samples(size_t(4 * ringing * rate));
    for (int k = 1; k <= numOvertones; ++k) {
        const double level = std::sin(std::numbers::pi * k * place) / std::pow(k, darkness);
        const double stretch = std::sqrt(1 + 0.00012 * k * k);  // a stiff string has slightly sharp overtones
        const double fading = std::exp(-(0.5 + 0.5 * k) / (ringing * rate));
        const auto step = std::polar(fading, twoPi * k * stretch * frequency / rate);
        auto wave = std::polar(level, 2.4 * k);
        for (float& sample : samples) {
            sample += float(wave.imag());
            wave *= step;
        }
    }
    for (size_t i = 0; i < samples.size(); ++i) {
        const double begin = std::min(double(i) / (0.003 * rate), 1.0);
        const double end = std::min(4 * (1 - double(i) / double(samples.size())), 1.0);
        samples[i] *= float(begin * begin * end * end);
    }
    setLevel(samples, size_t(0.3 * rate), 0.17, key);
    return samples;
}

// ---- A pad: each tone among others that are a little out of tune ---------------------------------------------------

// Stereo. All partials fit the length exactly, so that it loops seamlessly. The fundamental is the same on both sides,
// so that it does not cancel out in mono.
Samples ensemble(int key)
{
    constexpr double detune = 6;  // cents
    const double frequency = frequencyOf(key);
    const double periods = std::round(3 * frequency);
    const auto length = size_t(std::round(periods * rate / frequency));
    const int numOvertones = std::clamp(int(9000 / frequency), 1, 28);
    std::mt19937 random(static_cast<unsigned>(key));
    Samples samples(2 * length);
    const auto add = [&](size_t side, double cycles, double level, double phase) {
        const auto step = std::polar(1.0, twoPi * cycles / double(length));
        auto wave = std::polar(level, phase);
        for (size_t i = side; i < samples.size(); i += 2, wave *= step)
            samples[i] += float(wave.imag());
    };
    const auto anyPhase = [&] { return twoPi * random() / 4294967296.0; };

    for (int overtone = 1; overtone <= numOvertones; ++overtone) {
        const double cycles = overtone * periods;
        const double level = std::pow(overtone, -1.4) / (1 + std::pow(overtone * frequency / 1000, 2));
        const double phase = anyPhase();
        const double others = overtone == 1 ? 0.1 : 0.22;  // keeps the fundamental steady
        for (const size_t side : {0, 1}) {
            add(side, cycles, level, phase);
            for (const int distance : {-2, -1, 1, 2}) {
                const double shift = std::max(std::round(cycles * (std::exp2(detune / 1200) - 1)), 1.0);
                add(side, cycles + distance * shift, others * level, anyPhase());
            }
        }
    }
    setLevel(samples, samples.size(), 0.12, key);
    return samples;
}

// ---- An organ: drawbars in front of a loudspeaker that turns slowly ------------------------------------------------

// Stereo. One turn and a whole number of periods fit the length exactly, so that it loops seamlessly.
Samples drawbars(int key)
{
    constexpr double turn = 1.5;       // seconds
    constexpr double delay = 0.00035;  // seconds, between the near and the middle position of the horn
    constexpr double start = 0.075;    // in turns: equally far from both sides, so that both begin at zero
    constexpr std::pair<int, double> harmonics[] {{1, 1}, {2, 0.6}, {3, 0.5}, {4, 0.2}, {6, 0.03}, {8, 0.02}};
    const double frequency = frequencyOf(key);
    const double periods = std::round(turn * frequency);
    const auto length = size_t(std::round(periods * rate / frequency));
    Samples samples(2 * length);
    for (size_t i = 0; i < samples.size(); ++i) {
        const double place = double(i / 2) / double(length);
        const double angle =
            twoPi * (place + (i % 2 ? 0.5 - start : start));  // the horn passes one side after the other
        const double phase =
            twoPi * (periods * place + frequency * delay * (std::sin(angle) - std::sin(twoPi * start)));
        double sum = 0;
        for (const auto& [harmonic, level] : harmonics)
            if (harmonic * frequency < 9000)
                sum += level * std::sin(harmonic * phase);
        samples[i] = float(sum * (1 + 0.2 * std::sin(angle)));
    }
    setLevel(samples, samples.size(), 0.08, key);
    return samples;
}

}  // namespace sounds
