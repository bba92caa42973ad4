// Eight voices, each with its own filter.
#include "frameworks/KxDSP/CSamplerFilter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

namespace {

constexpr double kRate = 48000;

// The cutoff setting for a frequency.
float cutoffFor(double frequency) { return float(std::log(frequency / 20) / std::log(1000)); }

struct Setting {
    float cutoff = 1;
    float resonance = 0;
    float drive = 0.1F;
};
CSamplerFilter::Settings settingsOf(const Setting& setting)
{
    CSamplerFilter::Settings settings;
    settings.cutoff = allOf(setting.cutoff);
    settings.resonance = allOf(setting.resonance);
    settings.drive = allOf(setting.drive);
    return settings;
}

// What becomes of a sine in each voice, in dB, once the filter has settled.
std::array<double, kNumLanes> gains(CSamplerFilter& filter, double frequency, const Setting& setting,
                                    float level = 0.1F)
{
    constexpr int kBlock = 128;
    std::array<double, kNumLanes> squares {};
    // 400 blocks of 128 frames are about 1.07 seconds. Only the second half is summed, so that
    // what earlier calls left in the same filter has time to fade.
    for (int block = 0; block < 400; ++block) {
        std::array<Eight, kBlock> sound;
        for (int i = 0; i < kBlock; ++i) {
            // Counting frames from the first block keeps the sine continuous; restarting the phase
            // with each block would add clicks to the measurement.
            const double phase = 2 * std::numbers::pi * frequency * (block * kBlock + i) / kRate;
            sound[size_t(i)] = allOf(level * float(std::sin(phase)));
        }
        // Works in place: `sound` holds the sine before the call and the filter's output after it.
        filter.Process(sound.data(), kBlock, nullptr, settingsOf(setting));
        for (int voice = 0; voice < kNumLanes && block >= 200; ++voice) {
            for (const auto& frame : sound)
                squares[size_t(voice)] += double(frame[voice]) * frame[voice];
        }
    }
    // The mean square of 200 * 128 = 25600 frames, relative to the level² / 2 of the input sine.
    // Half the amplitude is a quarter of the power, so it gives 10 * log10(0.25), about -6 dB.
    for (auto& sum : squares)
        sum = 10 * std::log10(sum / (200 * kBlock) / (level * level / 2));
    return squares;
}

}  // namespace

TEST(VoiceFilters, fallByTheirSlopes)
{
    // Each voice has another mode: they do not disturb each other.
    const struct {
        eFilterMode mode;
        double low;       // far below the cutoff,
        double atCutoff;
        double oneMore;   // how much an octave changes, far above the cutoff
    } cases[] = {
        { kLowPass12, 0, -3, -12 }, { kLowPass18, 0, -3, -18 }, { kLowPass24, 0, -3, -24 },
        { kLowPass6, 0, -3, -6 },   { kBandPass, -35, 0, -6 },  { kHighPass, -72, -3, 0 },
    };
    CSamplerFilter filter(kRate);
    for (int voice = 0; voice < int(std::size(cases)); ++voice)
        filter.SetFilterMode(voice, cases[voice].mode, false);
    const Setting setting { cutoffFor(640) };
    // 10 Hz is six octaves below the cutoff, so a high pass of 12 dB per octave is expected at -72
    // dB. 2560 and 5120 Hz are two and three octaves above it, where the difference between both
    // shows the slope.
    const auto low = gains(filter, 10, setting);
    const auto atCutoff = gains(filter, 640, setting);
    const auto high = gains(filter, 2560, setting);
    const auto higher = gains(filter, 5120, setting);
    for (size_t voice = 0; voice < std::size(cases); ++voice) {
        EXPECT_NEAR(low[voice], cases[voice].low, 2) << voice;
        EXPECT_NEAR(atCutoff[voice], cases[voice].atCutoff, 0.3) << voice;
        EXPECT_NEAR(higher[voice] - high[voice], cases[voice].oneMore, 1.5) << voice;
    }
}

TEST(VoiceFilters, resonateAndKeepTheirBassWhenFat)
{
    CSamplerFilter filter(kRate);
    // Voice 0 keeps the mode it was built with and serves as the comparison for voice 1.
    filter.SetFilterMode(1, kLowPass12, true);
    const Setting setting { cutoffFor(1000), 0.9F };
    const auto atCutoff = gains(filter, 1000, setting);
    const auto low = gains(filter, 50, setting);
    EXPECT_GT(atCutoff[0], 10);
    // A factor of 0.55 is about -5.2 dB: resonance costs voice 0 that much bass, and voice 1 next
    // to none.
    EXPECT_NEAR(low[0], 20 * std::log10(0.55), 0.2);
    EXPECT_NEAR(low[1], 0, 0.2);
}

TEST(VoiceFilters, driveLoudSoundsIntoSaturation)
{
    CSamplerFilter filter(kRate);
    EXPECT_NEAR(gains(filter, 100, { 1, 0, 0.1F }, 1)[0], 0, 0.1);
    // The results are relative to the input level, so quiet and loud runs can be compared. Full
    // drive lifts the quiet sine by more than 6 dB; saturation must keep the loud one more than 12
    // dB below that.
    const double soft = gains(filter, 100, { 1, 0, 1 }, 0.01F)[0];
    const double loud = gains(filter, 100, { 1, 0, 1 }, 1)[0];
    EXPECT_GT(soft, 6);
    EXPECT_LT(loud, soft - 12);
}

// With any settings, no voice becomes louder than a resonance can be, and all recover.
TEST(VoiceFilters, stayStable)
{
    // The fixed seed gives the same sequence of numbers in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> any(0, 1);
    // At 8000 Hz, a cutoff setting near 1 asks for almost 20 kHz by the scale of cutoffFor(), far
    // above the 4 kHz that this rate can carry.
    for (const int rate : { 8000, 44100, 192000 }) {
        CSamplerFilter filter(rate);
        for (int block = 0; block < 3000; ++block) {
            const int voice = int(random() % kNumLanes);
            // Modes change between blocks while sound is still in the filter, which is harder on
            // it than a fresh start.
            if (block % 10 == 0)
                filter.SetFilterMode(voice, eFilterMode(random() % kNumFilterModes), random() % 2);
            CSamplerFilter::Settings settings;
            for (int i = 0; i < kNumLanes; ++i) {
                settings.cutoff[i] = any(random);
                settings.resonance[i] = any(random);
                settings.drive[i] = any(random);
            }
            std::array<Eight, 64> left;
            std::array<Eight, 64> right {};
            for (size_t i = 0; i < left.size(); ++i) {
                left[i] = allOf(2 * any(random) - 1);
            }
            filter.Process(left.data(), int(left.size()), right.data(), settings);
            for (size_t i = 0; i < left.size(); ++i) {
                // NaN fails here as well, since no comparison with it is true.
                for (int lane = 0; lane < kNumLanes; ++lane)
                    ASSERT_LT(std::abs(left[i][lane]), 100) << rate << " " << block;
            }
        }
    }
}
