// What the framework hears in a sound: its pitch, and feedback.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>
#include <random>
#include <vector>

#include "pelionpro/core/Listening/FeedbackDetector.h"
#include "pelionpro/core/Listening/Pitch.h"
#include "platform/testing/Benchmark.h"

namespace {

constexpr double rate = 48000;
constexpr double turn = 2 * std::numbers::pi;

struct Overtone {
    double number = 1;
    double level = 1;
};

// One tone, with a little noise.
std::vector<float> toneOf(double frequency, const std::vector<Overtone>& overtones, double atRate = rate)
{
    std::vector<float> samples(size_t(pelion::kPitchSeconds * atRate));
    std::minstd_rand random(1);
    std::normal_distribution<double> noise(0, 0.002);
    for (size_t i = 0; i < samples.size(); ++i) {
        double sum = noise(random);
        for (const auto& [number, level] : overtones) {
            if (number * frequency < atRate / 2)
                sum += 0.1 * level * std::sin(turn * number * frequency * double(i) / atRate + number);
        }
        samples[i] = float(sum);
    }
    return samples;
}

TEST(Pitch, isRightForEverySemitoneWhateverItsOvertones)
{
    const std::pair<const char*, std::vector<Overtone>> sounds[] {
        {"a sine", {{1}}},
        {"a string", {{1, 1}, {2, 0.5}, {3, 0.33}, {4, 0.25}, {5, 0.2}, {6, 0.16}}},
        {"a weak fundamental", {{1, 0.1}, {2, 1}, {3, 0.8}, {5, 0.5}}},
    };
    for (const auto& [name, overtones] : sounds) {
        for (int key = 21; key <= 108; ++key) {
            for (const double cents : {0.0, 37.0, -37.0}) {
                const double frequency = 440 * std::pow(2, (key - 69 + cents / 100) / 12);
                const double found = pelion::pitchOf(toneOf(frequency, overtones), rate);
                EXPECT_LT(std::abs(1200 * std::log2(found / frequency)), 1) << name << " at " << frequency;
            }
        }
    }
    for (const double otherRate : {44100.0, 96000.0, 192000.0})
        EXPECT_NEAR(pelion::pitchOf(toneOf(440, {{1}}, otherRate), otherRate), 440, 0.2);
}

TEST(Pitch, isNoneForWhatIsNoTone)
{
    std::minstd_rand random(1);
    std::normal_distribution<float> noise(0, 0.2F);
    const std::pair<const char*, std::function<float()>> sounds[] {
        {"silence", [] { return 0.0F; }},
        {"a constant", [] { return 0.7F; }},
        {"noise", [&] { return noise(random); }},
        {"no number", [] { return std::nanf(""); }},
    };
    for (const auto& [name, sound] : sounds) {
        std::vector<float> samples(size_t(pelion::kPitchSeconds * rate));
        std::ranges::generate(samples, sound);
        EXPECT_EQ(pelion::pitchOf(samples, rate), 0) << name;
    }
    EXPECT_EQ(pelion::pitchOf({}, rate), 0);

    const std::vector<Overtone> string {{1, 1}, {2, 0.5}, {3, 0.33}, {4, 0.25}};
    for (const auto& chord : {std::vector {0, 4, 7}, {0, 3, 7}, {0, 5, 9}, {0, 4, 7, 10}, {0, 5}, {0, 4}}) {
        for (int lowest = 40; lowest < 76; ++lowest) {
            std::vector<Overtone> all;
            for (const int interval : chord) {
                for (const auto& [number, level] : string)
                    all.push_back({number * std::pow(2, interval / 12.0), level});
            }
            const double frequency = 440 * std::pow(2, (lowest - 69) / 12.0);
            EXPECT_EQ(pelion::pitchOf(toneOf(frequency, all), rate), 0) << chord.size() << " notes over " << lowest;
        }
    }
}

// The second in which feedback is found, or 0.
double feedbackIn(const std::function<double(double)>& sound)
{
    pelion::FeedbackDetector detector;
    std::vector<float> samples(pelion::FeedbackDetector::kNumSamples);
    for (double end = 0.1; end < 8; end += 1.0 / 30) {
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = float(sound(end - double(samples.size() - i) / rate));
        if (detector.hear(samples))
            return end;
    }
    return 0;
}

TEST(Feedback, isAWhistleThatGrowsAndNoMusic)
{
    std::minstd_rand random(1);
    std::normal_distribution<double> noise(0, 0.003);
    for (const double frequency : {300.0, 1000.0, 6000.0}) {
        for (const double growth : {10.0, 40.0, 80.0}) {  // dB a second, from -50 dB on
            const double isLoudAt = 30 / growth;
            const double found = feedbackIn([&](double time) {
                const double level = std::min(0.003 * std::pow(10, growth * time / 20), 0.7);
                return level * std::sin(turn * frequency * time) + noise(random);
            });
            EXPECT_GT(found, 0) << frequency << " Hz, " << growth << " dB";
            EXPECT_LT(found, isLoudAt + 1) << frequency << " Hz, " << growth << " dB";
        }
    }

    const auto chord = [](double time) {
        double sum = 0;
        for (const double note : {261.6, 329.6, 392.0}) {
            for (const int pipe : {1, 2, 3, 4, 6, 8})
                sum += 0.08 / pipe * std::sin(turn * note * pipe * time + pipe);
        }
        return sum;
    };
    const std::pair<const char*, std::function<double(double)>> music[] {
        {"a held organ chord", chord},
        {"a swell", [&](double time) { return chord(time) * std::min(0.02 * std::pow(10, time / 2), 1.0); }},
        {"a sung note",
            [&](double time) {
                const double phase = turn * 220 * time + 2 * std::sin(turn * 5.5 * time);
                double sum = noise(random);
                for (int overtone = 1; overtone < 12; ++overtone)
                    sum += 0.2 * std::sin(overtone * phase) / std::pow(overtone, 1.3);
                return sum * std::min(0.05 + 0.3 * time, 1.0);
            }},
        {"a held sine", [](double time) { return 0.3 * std::sin(turn * 440 * time); }},
        {"noise", [&](double) { return 30 * noise(random); }},
        {"silence", [](double) { return 0.0; }},
        {"a constant", [](double) { return 0.5; }},
        {"no number", [](double) { return std::nan(""); }},
    };
    for (const auto& [name, sound] : music)
        EXPECT_EQ(feedbackIn(sound), 0) << name;
}

// Each is to take less than a hundredth of a processor.
TEST(Listening, costsLittle)
{
    const auto tone = toneOf(110, {{1}, {2, 0.5}});
    constexpr int calls = 30;  // a second's
    reportTime("A second of the tuner", timeOf([&] {
        for (int i = 0; i < calls; ++i)
            pelion::pitchOf(tone, rate);
    }),
        Milliseconds(10));
    pelion::FeedbackDetector detector;
    const std::span part(tone.data(), pelion::FeedbackDetector::kNumSamples);
    reportTime("A second of one feedback detector", timeOf([&] {
        for (int i = 0; i < calls; ++i)
            detector.hear(part);
    }),
        Milliseconds(10));
}

}  // namespace
