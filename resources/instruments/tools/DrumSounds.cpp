/*
 * Synthesises percussion from a few building blocks: noise, filters, a falling sine for skins and
 * clusters of square waves for metal. Each sound passes a function of time to drum(), which calls
 * it once per sample in ascending order, fades the end and normalises the result. The filters and
 * the noise remember their previous samples, so the functions depend on being called in this
 * order. These objects are created anew for each sound, so the same call yields the same samples.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "Sounds.h"

namespace sounds {
namespace {

constexpr double twoPi = 2 * std::numbers::pi;

// A band-pass or high-pass filter.
class Filter {
public:
    enum Kind { BandPass, HighPass };
    // Computes the coefficients of a second-order filter. The frequency must be below half the
    // sample rate; a higher q makes a band-pass narrower. All coefficients are divided by 1 +
    // alpha in advance, which saves a division per sample.
    Filter(Kind kind, double frequency, double q)
    {
        const double angle = twoPi * frequency / rate, alpha = std::sin(angle) / (2 * q), scale = 1 / (1 + alpha);
        m_feedback = {-2 * std::cos(angle) * scale, (1 - alpha) * scale};
        // Both kinds share the feedback and differ only in the forward part. The band-pass has a
        // gain of 1 at its centre, the high-pass approaches 1 towards the top.
        const double high = (1 + std::cos(angle)) / 2 * scale;
        m_forward =
            kind == BandPass ? std::array {alpha * scale, 0.0, -alpha * scale} : std::array {high, -2 * high, high};
    }
    double operator()(double in)
    {
        const double out = m_forward[0] * in + m_state[0];
        // The order matters: this line needs the previous value of m_state[1], which the next one
        // replaces.
        m_state[0] = m_forward[1] * in - m_feedback[0] * out + m_state[1];
        m_state[1] = m_forward[2] * in - m_feedback[1] * out;
        return out;
    }

private:
    std::array<double, 3> m_forward;
    // The state starts at zero, as if silence had come before.
    std::array<double, 2> m_feedback, m_state {};
};

// White noise, identical in every build.
class Noise {
public:
    // The generator yields 0 to 2^32 - 1, so dividing by 2^31 and subtracting 1 gives -1 to just
    // below 1. A standard distribution would not guarantee the same values in each library.
    double operator()() { return double(m_random()) / 2147483648.0 - 1; }

private:
    // The fixed seed makes each new object repeat the same sequence.
    std::mt19937 m_random {1};
};

// An exponential decay by 60 dB within `seconds`.
double decay(double time, double seconds) { return std::exp(-6.9 * time / seconds); }

// Renders a function of time for the given duration, with a fade-out and normalised to a peak of 0.8.
template <typename Sound>
Samples drum(double seconds, Sound sound)
{
    Samples samples(size_t(seconds * rate));
    float peak = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        // Fades the last 5% linearly: at 97.5% of the length, the factor is 20 * 0.025 = 0.5.
        const double end = std::min(20 * (1 - double(i) / double(samples.size())), 1.0);
        samples[i] = float(sound(double(i) / rate) * end);
        peak = std::max(peak, std::abs(samples[i]));
    }
    // The peak is known only after the whole sound is rendered, hence the second pass. A silent
    // sound would divide by zero, so the function must produce some signal.
    for (float& sample : samples)
        sample *= 0.8F / peak;
    return samples;
}

// The pitch of a drum skin falls as its amplitude decreases. The phase is the integral of the pitch.
double skin(double time, double frequency, double drop, double speed)
{
    // The pitch starts at frequency + drop and approaches frequency. The kick begins at 48 + 260 =
    // 308 Hz and is at about 144 Hz after 1/42 s.
    return std::sin(twoPi * (frequency * time + drop * (1 - std::exp(-speed * time)) / speed));
}

// Metal plates vibrate at inharmonic frequencies.
double metal(double time, double lowest)
{
    double sum = 0;
    // Each sine is reduced to its sign, a square wave rich in overtones. Dividing by the number of
    // ratios keeps the sum within -1 to 1.
    for (const double ratio : {1.0, 1.342, 1.512, 1.709, 1.983, 2.41, 2.95, 3.57})
        sum += std::sin(twoPi * lowest * ratio * time) > 0 ? 1 : -1;
    return sum / 8;
}

}  // namespace

Samples kick()
{
    Filter click(Filter::BandPass, 3200, 0.8);
    // The filter is captured by reference and outlives the call; the noise lives in the lambda,
    // which must be mutable to advance it.
    return drum(0.55, [&, noise = Noise()](double time) mutable {
        const double body = skin(time, 48, 260, 42) * decay(time, 0.6);
        return std::tanh(1.8 * body) + 0.5 * click(noise() * decay(time, 0.02));
    });
}

Samples snare()
{
    Filter wires(Filter::HighPass, 1800, 0.7);
    return drum(0.4, [&, noise = Noise()](double time) mutable {
        const double body =
            0.7 * skin(time, 182, 60, 60) * decay(time, 0.2) + 0.35 * skin(time, 331, 40, 60) * decay(time, 0.13);
        // The wires fade in two stages, a quick one for the stroke and a slow one for the rattle.
        // The filter runs before the envelope here.
        return body + 0.6 * wires(noise()) * (0.5 * decay(time, 0.05) + 0.5 * decay(time, 0.34));
    });
}

Samples sideStick()
{
    Filter wood(Filter::BandPass, 1750, 6);
    return drum(0.12, [&, noise = Noise()](double time) mutable {
        // The noise burst fades before it enters the narrow filter, which therefore rings on after
        // it.
        return wood(noise() * decay(time, 0.012)) + 0.25 * std::sin(twoPi * 830 * time) * decay(time, 0.06);
    });
}

// Several claps in quick succession.
Samples clap()
{
    Filter hands(Filter::BandPass, 1150, 1.2);
    return drum(0.35, [&, noise = Noise()](double time) mutable {
        // The tail starts after 33 ms. Until then the comparison yields 0, and max() keeps the
        // decay from growing above 1.
        double level = 0.7 * decay(std::max(time - 0.033, 0.0), 0.3) * (time >= 0.033);
        for (const double begin : {0.0, 0.012, 0.022})
            level += time >= begin ? decay(time - begin, 0.018) : 0;
        return hands(noise() * level);
    });
}

Samples tom(double frequency)
{
    // The drop is proportional to the frequency, so toms of different size bend alike: 78 Hz
    // starts at 148.2 Hz.
    return drum(0.7, [=, noise = Noise()](double time) mutable {
        return skin(time, frequency, 0.9 * frequency, 22) * decay(time, 0.75) + 0.08 * noise() * decay(time, 0.05);
    });
}

Samples hat(double ringing)
{
    Filter high(Filter::HighPass, 7200, 0.8);
    // The length follows the decay: at 1.1 times the decay time, the sound is down by about 66 dB.
    return drum(1.1 * ringing, [&, noise = Noise()](double time) mutable {
        return high(metal(time, 2140) + 0.8 * noise()) * decay(time, ringing);
    });
}

Samples crash()
{
    Filter high(Filter::HighPass, 2800, 0.6);
    return drum(2.6, [&, noise = Noise()](double time) mutable {
        // Rises over 4 ms instead of starting at full level.
        const double swell = std::min(time / 0.004, 1.0);
        return high(0.5 * metal(time, 1130) + 0.5 * metal(time, 1789) + noise()) * swell
            * (0.6 * decay(time, 0.5) + 0.4 * decay(time, 3));
    });
}

Samples ride()
{
    Filter high(Filter::HighPass, 4200, 0.7);
    return drum(1.8, [&, noise = Noise()](double time) mutable {
        const double bell = 0.2 * std::sin(twoPi * 2570 * time) * decay(time, 1.6);
        return bell + high(metal(time, 1610) + 0.3 * noise()) * (0.5 * decay(time, 0.12) + 0.3 * decay(time, 2));
    });
}

Samples tambourine()
{
    Filter jingles(Filter::HighPass, 6000, 1.5);
    return drum(0.3, [&, noise = Noise()](double time) mutable {
        // A second, weaker shake follows after 45 ms while the first one fades.
        const double shakes = decay(time, 0.09) + (time > 0.045 ? 0.6 * decay(time - 0.045, 0.22) : 0);
        return jingles(metal(time, 3310) + noise()) * shakes;
    });
}

Samples cowbell()
{
    Filter body(Filter::BandPass, 900, 1.2);
    return drum(0.4, [&](double time) {
        // Two square waves add up to -2, 0 or 2, which the filter turns into a hollow tone. No
        // noise is involved.
        const double wave = (std::sin(twoPi * 562 * time) > 0 ? 1 : -1) + (std::sin(twoPi * 845 * time) > 0 ? 1 : -1);
        return body(wave) * (0.6 * decay(time, 0.08) + 0.4 * decay(time, 0.4));
    });
}

Samples shaker()
{
    Filter grains(Filter::BandPass, 6800, 1.4);
    return drum(0.14, [&, noise = Noise()](double time) mutable {
        // The level rises for 25 ms and decays only from then on; max() holds the decay at 1 until
        // that moment.
        return grains(noise()) * std::min(time / 0.025, 1.0) * decay(std::max(time - 0.025, 0.0), 0.11);
    });
}

}  // namespace sounds
