#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "kxaudioengine/Engine/Devices/SRConvert.h"

namespace {

std::vector<float> tone(double frequency, Long frames)
{
    std::vector<float> sound;
    for (Long i = 0; i < frames; ++i)
        sound.push_back(float(std::sin(2 * std::numbers::pi * frequency * i)));
    return sound;
}

TEST(Resampling, equalRatesKeepEverySample)
{
    const auto input = tone(0.01, 100);
    std::vector<float> output(100);
    SRConvert converter;
    EXPECT_EQ(converter.ProcessBest(output.data(), 60, 48000, input.data(), 50, 48000, 0), 48);
    EXPECT_EQ(converter.consumed, 50);
    EXPECT_EQ(converter.ProcessBest(output.data() + 48, 60, 48000, input.data() + 50, 50, 48000, 48), 50);
    output.resize(98);
    EXPECT_EQ(output, std::vector<float>(input.begin(), input.begin() + 98));
}

TEST(Resampling, blocksOfAnyLengthJoin)
{
    const auto input = tone(0.01, 5000);
    for (const double step : { 22050.0, 44100.0, 48000.0, 96000.0 }) {
        SRConvert converter;
        SRConvert silent;
        std::vector<float> output(12000);
        Long made = 0;
        Long read = 0;
        for (Long block = 7; read + 200 < Long(input.size()); block = block * 5 % 97 + 1) {
            const Long position = made;
            made += converter.ProcessBest(&output[size_t(made)], block, 44100, &input[size_t(read)], 200, step, position);
            read += converter.consumed;
            EXPECT_EQ(silent.ProcessRef(block, 44100, 200, step, position), made - position);
            EXPECT_EQ(silent.consumed, converter.consumed);
        }
        ASSERT_GT(made, 2000);
        for (Long i = 0; i < made; ++i) {
            const double expected = std::sin(2 * std::numbers::pi * 0.01 * i * step / 44100);
            ASSERT_NEAR(output[size_t(i)], expected, i * step < 44100 ? 0.02 : 1e-4) << "frame " << i << " at " << step;
        }
    }
}

TEST(Resampling, startsAnewAtAnotherPosition)
{
    const std::vector<float> first(10, 0.5F);
    const std::vector<float> second(10, -0.25F);
    std::vector<float> output(10);
    SRConvert converter;
    converter.ProcessBest(output.data(), 5, 3, first.data(), 10, 2, 0);
    EXPECT_EQ(converter.ProcessBest(output.data(), 5, 3, second.data(), 1, 2, 100), 0) << "two frames are needed";
    EXPECT_EQ(converter.ProcessBest(output.data(), 5, 3, second.data(), 10, 2, 100), 5);
    EXPECT_EQ(output[0], -0.25F);
}

TEST(Resampling, glidesToAnotherRatioAndStaysThere)
{
    // A ramp makes the place of each output frame visible.
    std::vector<float> input;
    for (int i = 0; i < 1000; ++i)
        input.push_back(float(i));
    std::vector<float> output(300);
    SRConvert converter;
    Long read = 0;
    const auto convert = [&](Long position, Long wanted, double step) {
        const Long made
            = converter.ProcessBest(&output[size_t(position)], wanted, 1000, &input[size_t(read)], 500, step, position);
        read += converter.consumed;
        return made;
    };
    EXPECT_EQ(convert(0, 100, 1000), 100);
    converter.glideFrames = 100;
    EXPECT_EQ(convert(100, 200, 2000), 100) << "a call ends with the glide";
    EXPECT_EQ(convert(200, 100, 2000), 100);
    EXPECT_NEAR(output[101] - output[100], 1, 0.02);
    EXPECT_NEAR(output[150] - output[149], 1.5, 0.02);
    EXPECT_NEAR(output[201] - output[200], 2, 1e-3);
    EXPECT_NEAR(output[299] - output[298], 2, 1e-3);
}

TEST(Resampling, convertsTwoChannelsOrTheirMean)
{
    std::vector<float> interleaved;
    for (int i = 0; i < 50; ++i)
        interleaved.insert(interleaved.end(), { float(i), float(-3 * i) });
    std::vector<float> left(20);
    std::vector<float> right(20);
    SRConvert both;
    EXPECT_EQ(both.ProcessBest(left.data(), 20, 2, interleaved.data(), 50, 1, 0, 2, right.data(), &interleaved[1]), 20);
    EXPECT_FLOAT_EQ(left[19], 9.5);
    EXPECT_FLOAT_EQ(right[19], -28.5);
    SRConvert mean;
    EXPECT_EQ(mean.ProcessBest(left.data(), 20, 2, interleaved.data(), 50, 1, 0, 2, nullptr, &interleaved[1]), 20);
    EXPECT_FLOAT_EQ(left[19], -9.5);
}

}  // namespace
