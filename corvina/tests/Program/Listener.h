// Records the program's two outputs all the time. Its seconds are those of the sound, which on a busy machine pass more
// slowly than the clock's, so what it measures is the same on every machine.
//
//     const auto start = listener.now();
//     keyboard.play({0x90, 69, 100});
//     listener.record(2);
//     EXPECT_GT(listener.since(start).levelOf(440, 1), 0.01);
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <complex>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <numbers>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/jack/JackClient.h"
#include "platform/testing/Eventually.h"

namespace stage {

constexpr int rate = 48000;
constexpr double silence = 1e-4;

// The sound of one output. Times are seconds from its start.
class Recording {
public:
    explicit Recording(std::vector<float> samples) : m_samples(std::move(samples)) {}

    const std::vector<float>& samples() const { return m_samples; }
    double seconds() const { return double(m_samples.size()) / rate; }

    double peak() const
    {
        float peak = 0;
        for (const float sample : m_samples)
            peak = std::max(peak, std::abs(sample));
        return peak;
    }

    // The amplitude of that frequency in the half second that begins at `from`.
    double levelOf(double frequency, double from = 0) const
    {
        constexpr double turn = 2 * std::numbers::pi;
        const auto samples = part(from, rate / 2);
        std::complex<double> sum;
        for (size_t i = 0; i < samples.size(); ++i) {
            const double window = 1 - std::cos(turn * double(i) / double(samples.size()));
            sum += window * samples[i] * std::polar(1.0, -turn * frequency * double(i) / rate);
        }
        return 2 * std::abs(sum) / double(samples.size());
    }

    // How many cents above that frequency the loudest one lies, of those within a semitone.
    double centsAbove(double frequency, double from = 0) const
    {
        double best = 0;
        for (const double step : {10.0, 1.0, 0.1}) {
            const double middle = best;
            double loudest = 0;
            for (int i = -10; i <= 10; ++i) {
                const double cents = middle + i * step;
                if (const double level = levelOf(frequency * std::exp2(cents / 1200), from); level > loudest) {
                    loudest = level;
                    best = cents;
                }
            }
        }
        return best;
    }

    // The level of the softest hundredth of a second: a gap shows in it.
    double softest() const
    {
        constexpr size_t length = rate / 100;
        double softest = 1;
        for (size_t first = 0; first + length <= m_samples.size(); first += length) {
            double power = 0;
            for (const float sample : std::span(m_samples).subspan(first, length))
                power += sample * sample;
            softest = std::min(softest, std::sqrt(power / length));
        }
        return softest;
    }

private:
    std::span<const float> part(double from, size_t length) const
    {
        if (size_t(from * rate) + length > m_samples.size())
            throw std::out_of_range("The recording is too short");
        return std::span(m_samples).subspan(size_t(from * rate), length);
    }

    std::vector<float> m_samples;
};

class Listener : public JackPart {
public:
    enum Side { Left, Right };
    enum class Moment : uint64_t {};

    explicit Listener(JackClient& jack)
        : m_jack(jack),
          m_ports {jack.addPort("left", JackPortKind::AudioInput, {"Corvina:out 1"}),
              jack.addPort("right", JackPortKind::AudioInput, {"Corvina:out 2"})}
    {
        m_jack.add(*this);
    }
    ~Listener() override
    {
        m_jack.remove(*this);
        if (const char* folder = std::getenv("CORVINA_SOUNDS"))
            save(folder);
    }

    Moment now() const { return Moment(m_frames.load()); }
    // Up to now. The last twenty minutes are kept, which is as long as a test may take.
    Recording since(Moment start, Side side = Left) const { return between(uint64_t(start), m_frames, side); }

    // Waits for the next seconds, and returns them.
    Recording record(double seconds, Side side = Left) const
    {
        const uint64_t start = m_frames;
        return between(start, start + uint64_t(seconds * rate), side);
    }

    // Waits until the left output is not silent, and returns the seconds from its first sound after `start` on.
    Recording recordFromOnset(Moment start, double seconds) const
    {
        const auto isSound = [](float sample) { return std::abs(sample) > silence; };
        if (!eventually([&] { return since(start).peak() > silence; }))
            throw std::runtime_error("Nothing is heard");
        const auto heard = since(start);
        const auto onset =
            uint64_t(start) + uint64_t(std::ranges::find_if(heard.samples(), isSound) - heard.samples().begin());
        return between(onset, onset + uint64_t(seconds * rate), Left);
    }

    // The peaks of the last tenth of a second.
    double left() const { return since(justNow(), Left).peak(); }
    double right() const { return since(justNow(), Right).peak(); }

private:
    static constexpr uint64_t kept = 1200 * rate;
    static constexpr uint64_t capacity = kept + 4 * rate;  // what is being copied is not overwritten meanwhile

    Moment justNow() const { return Moment(std::max<uint64_t>(m_frames, rate / 10) - rate / 10); }

    Recording between(uint64_t start, uint64_t end, Side side) const
    {
        for (uint64_t heard = m_frames; heard < end; heard = m_frames) {
            if (!eventually([&] { return m_frames > heard; }))
                throw std::runtime_error("The sound server has stopped");
        }
        if (m_frames - start > kept)
            throw std::out_of_range("That sound is no longer kept");
        std::vector<float> samples(end - start);
        for (uint64_t frame = start; frame < end; ++frame)
            samples[frame - start] = m_samples[side * capacity + frame % capacity];
        return Recording(std::move(samples));
    }

    // Lets a developer hear the test: writes all that was kept to FOLDER/SUITE.TEST.wav.
    void save(const std::string& folder) const
    {
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        const auto file = folder + '/' + test->test_suite_name() + '.' + test->name() + ".wav";
        auto* sox = popen(("sox -t f32 -c 2 -r " + std::to_string(rate) + " - '" + file + "'").c_str(), "w");
        const uint64_t end = m_frames;
        for (uint64_t frame = end - std::min(end, kept); sox && frame < end; ++frame)
            for (const Side side : {Left, Right})
                std::fwrite(&m_samples[side * capacity + frame % capacity], sizeof(float), 1, sox);
        if (sox)
            pclose(sox);
    }

    void hear(const JackCycle& cycle) override
    {
        const uint64_t start = m_frames;
        for (const Side side : {Left, Right}) {
            const auto* samples = static_cast<const float*>(m_ports[side]->buffer());
            for (uint32_t i = 0; i < cycle.frames; ++i)
                m_samples[side * capacity + (start + i) % capacity] = samples ? samples[i] : 0;
        }
        m_frames = start + cycle.frames;
    }

    JackClient& m_jack;
    const std::shared_ptr<JackPort> m_ports[2];
    // Takes only as much memory as has been written to.
    const std::unique_ptr<float[]> m_samples = std::make_unique_for_overwrite<float[]>(2 * capacity);
    std::atomic<uint64_t> m_frames = 0;
};

}  // namespace stage
