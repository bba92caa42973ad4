/*
 * Checks the sample rate converter by ear-like measures and by exact counts. ProcessBest writes up
 * to the wanted number of frames, returns how many it made and leaves in consumed how many input
 * frames it took, so a caller must advance the two sides separately. The position passed in ties
 * the calls together: if it follows on from the last call the sound continues, otherwise the
 * converter starts anew. It also reads ahead, so input may be consumed before its output appears.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "kxaudioengine/Engine/Devices/SRConvert.h"

namespace {

// The frequency is in cycles per frame, so a caller divides Hz by the sample rate.
std::vector<float> tone(double frequency, Long frames)
{
    std::vector<float> sound;
    for (Long i = 0; i < frames; ++i)
        sound.push_back(float(std::sin(2 * std::numbers::pi * frequency * i)));
    return sound;
}

// How far everything but the tone itself is below it, in dB.
double falseTonesIn(std::span<const float> sound, double frequency)
{
    // Sine and cosine parts together catch the tone at any phase, so a delay in the converter does
    // not count as an error. The sums are exact only over whole waves.
    double sine = 0;
    double cosine = 0;
    for (size_t i = 0; i < sound.size(); ++i) {
        const double phase = 2 * std::numbers::pi * frequency * double(i);
        sine += 2 * sound[i] * std::sin(phase) / double(sound.size());
        cosine += 2 * sound[i] * std::cos(phase) / double(sound.size());
    }
    double rest = 0;
    for (size_t i = 0; i < sound.size(); ++i) {
        const double phase = 2 * std::numbers::pi * frequency * double(i);
        rest += std::pow(sound[i] - sine * std::sin(phase) - cosine * std::cos(phase), 2);
    }
    EXPECT_NEAR(std::hypot(sine, cosine), 1, 0.001);
    // A sine of amplitude 1 has a mean square of 1/2, hence the factor 2: the result is relative
    // to the tone.
    return 10 * std::log10(2 * rest / double(sound.size()));
}

TEST(Resampling, highTonesBringNoFalseOnes)
{
    constexpr double rates[] {44100, 48000, 96000, 192000};
    for (const double from : rates) {
        for (const double to : rates) {
            for (const double frequency : {1000.0, 15000.0, 19000.0}) {
                const auto input = tone(frequency / from, Long(from / 10));
                std::vector<float> output(size_t(to / 10));
                SRConvert converter;
                const Long made = converter.ProcessBest(
                    output.data(), Long(output.size()), to, input.data(), Long(input.size()), from, 0);
                const auto margin = size_t(to / 100);                                   // the tone begins suddenly
                // A twentieth of a second holds 50, 750 or 950 waves of the three tones.
                const auto heard = std::span(output).subspan(margin, size_t(to / 20));  // whole waves
                // Frames that were not made are still 0 in the output and would spoil the
                // measurement.
                ASSERT_GT(made, Long(margin + heard.size()));
                EXPECT_LT(falseTonesIn(heard, frequency / to), -85) << frequency << " Hz, " << from << " to " << to;
            }
        }
    }
}

TEST(Resampling, equalRatesKeepEverySample)
{
    const auto input = tone(0.01, 200);
    std::vector<float> output(200);
    SRConvert converter;
    // All 150 frames are taken, but fewer come out, as the last ones wait for what follows. The
    // next call brings 50 and gets 50, so the number held back stays the same.
    Long made = converter.ProcessBest(output.data(), 160, 48000, input.data(), 150, 48000, 0);
    EXPECT_GT(made, 100);
    EXPECT_EQ(converter.consumed, 150);
    EXPECT_EQ(converter.ProcessBest(output.data() + made, 60, 48000, input.data() + 150, 50, 48000, made), 50);
    made += 50;
    output.resize(size_t(made));
    EXPECT_EQ(output, std::vector<float>(input.begin(), input.begin() + made));
}

TEST(Resampling, blocksOfAnyLengthJoin)
{
    const auto input = tone(0.01, 5000);
    for (const double step : { 22050.0, 44100.0, 48000.0, 96000.0 }) {
        SRConvert converter;
        SRConvert silent;
        // At 22050 the 5000 input frames become about 10000, the largest case.
        std::vector<float> output(12000);
        Long made = 0;
        Long read = 0;
        // Uneven block lengths from 1 to 97: 7, 36, 84, 33 and so on. The loop stops while a full
        // 200 input frames are still there to offer.
        for (Long block = 7; read + 200 < Long(input.size()); block = block * 5 % 97 + 1) {
            const Long position = made;
            made += converter.ProcessBest(&output[size_t(made)], block, 44100, &input[size_t(read)], 200, step, position);
            read += converter.consumed;
            // ProcessRef gets no samples but must count exactly as ProcessBest does, in frames
            // made and in frames consumed.
            EXPECT_EQ(silent.ProcessRef(block, 44100, 200, step, position), made - position);
            EXPECT_EQ(silent.consumed, converter.consumed);
        }
        ASSERT_GT(made, 2000);
        for (Long i = 0; i < made; ++i) {
            const double expected = std::sin(2 * std::numbers::pi * 0.01 * i * step / 44100);
            constexpr int start = 100;  // where the tone begins suddenly
            // Output frame i lies at input frame i * step / 44100. Within the first 100 input
            // frames the sudden start allows a larger error.
            ASSERT_NEAR(output[size_t(i)], expected, i * step < start * 44100 ? 0.05 : 1e-4) << i << " at " << step;
        }
    }
}

TEST(Resampling, startsAnewAtAnotherPosition)
{
    const std::vector<float> first(100, 0.5F);
    const std::vector<float> second(100, -0.25F);
    std::vector<float> output(10);
    SRConvert converter;
    EXPECT_EQ(converter.ProcessBest(output.data(), 5, 3, first.data(), 100, 2, 0), 5);
    // The last call ended at 5, so position 100 is a new start. Ten frames are too few to make
    // anything, yet they are consumed and kept for the next call.
    EXPECT_EQ(converter.ProcessBest(output.data(), 5, 3, second.data(), 10, 2, 100), 0) << "it reads ahead";
    EXPECT_EQ(converter.consumed, 10);
    // The same position again, as nothing was made. The exact -0.25 shows that nothing of the
    // earlier 0.5 is left.
    EXPECT_EQ(converter.ProcessBest(output.data(), 5, 3, second.data(), 90, 2, 100), 5);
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
    // The position serves both as the index into the output and as the place told to the
    // converter, so the calls join without a gap.
    const auto convert = [&](Long position, Long wanted, double step) {
        const Long made
            = converter.ProcessBest(&output[size_t(position)], wanted, 1000, &input[size_t(read)], 500, step, position);
        read += converter.consumed;
        return made;
    };
    EXPECT_EQ(convert(0, 100, 1000), 100);
    // The step goes from 1 to 2 input frames over the next 100 output frames, so the ramp rises by
    // about 1 at frame 100, 1.5 at 150 and 2 from 200 on.
    converter.glideFrames = 100;
    // 200 frames are wanted, but the call stops after the 100 of the glide, so a caller has to go
    // by the returned count.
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
    for (int i = 0; i < 200; ++i)
        interleaved.insert(interleaved.end(), { float(i), float(-3 * i) });
    std::vector<float> left(200);
    std::vector<float> right(200);
    SRConvert both;
    // Twice the rate, so output frame 199 lies at input frame 99.5: 99.5 on the left and -3 * 99.5
    // = -298.5 on the right.
    EXPECT_EQ(
        both.ProcessBest(left.data(), 200, 2, interleaved.data(), 200, 1, 0, 2, right.data(), &interleaved[1]), 200);
    EXPECT_NEAR(left[199], 99.5, 0.01);
    EXPECT_NEAR(right[199], -298.5, 0.03);
    SRConvert mean;
    // A second input without a second output asks for the mean: (99.5 - 298.5) / 2 = -99.5.
    EXPECT_EQ(mean.ProcessBest(left.data(), 200, 2, interleaved.data(), 200, 1, 0, 2, nullptr, &interleaved[1]), 200);
    EXPECT_NEAR(left[199], -99.5, 0.01);
}

}  // namespace
