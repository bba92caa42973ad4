/*
 * Checks the envelopes and fades that shape a voice's level, frame by frame and against numbers
 * worked out by hand. Reading a CADSR moves it on, so a second call of levels() continues where
 * the first one ended, and its index 0 is that later frame. Frames given to SetEnd() count from
 * the envelope's beginning. Fades, by contrast, keep no position and can be asked about any frame.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "kxaudioengine/Sampler/Controls/Fade.h"
#include "kxaudioengine/Sampler/Playing/CADSR.h"

namespace {

// The levels of so many frames, asked for in stretches of at most `most`.
std::vector<double> levels(CADSR& envelope, Long frames, Long most = 7)
{
    std::vector<double> all;
    while (frames > 0) {
        // stretch() keeps a read from crossing a corner of the envelope. Within one stretch the
        // level is taken as a straight line between the two values returned.
        const Long count = std::min({ frames, most, envelope.stretch() });
        const auto [from, to] = envelope.GetFadeValues(count);
        for (Long frame = 0; frame < count; ++frame)
            all.push_back(from + (to - from) * frame / count);
        frames -= count;
    }
    return all;
}

}  // namespace

TEST(Envelopes, goThroughTheirSegments)
{
    CADSR envelope;
    // Decay and release last a tenth longer than given: 200 becomes the 220 returned here, and a
    // decay of 100 runs from frame 150 to 260. Frame 205 is halfway, at 0.75.
    EXPECT_EQ(envelope.SetParam({ .attack = 100, .hold = 50, .decay = 100, .sustain = 0.5, .release = 200 }), 220);
    const auto held = levels(envelope, 400);
    EXPECT_EQ(held[0], 0);
    EXPECT_NEAR(held[25], 0.25, 1e-9);
    EXPECT_EQ(held[100], 1);
    EXPECT_EQ(held[149], 1);
    EXPECT_NEAR(held[205], 0.75, 1e-9);
    EXPECT_GT(held[259], 0.5);
    EXPECT_EQ(held[260], 0.5);
    EXPECT_EQ(held[399], 0.5);

    // The end is 410 + 220 = 630. As 400 frames have been read, released[10] is frame 410, where
    // the release begins, and released[120] is its middle.
    EXPECT_EQ(envelope.SetEnd(410), 630);
    const auto released = levels(envelope, 300);
    EXPECT_EQ(released[10], 0.5);
    EXPECT_NEAR(released[120], 0.25, 1e-9);
    EXPECT_GT(released[229], 0);
    EXPECT_EQ(released[230], 0);
}

TEST(Envelopes, fallByDecibels)
{
    CADSR envelope;
    EXPECT_EQ(envelope.SetParam({ .decay = 70, .sustain = 0.5, .release = 100, .isExponential = true }), 330);
    // Single frames, since the straight lines that levels() draws within longer stretches would
    // miss the curve.
    const auto held = levels(envelope, 100, 1);
    // The level falls by 1 dB in 10 frames. It stops after 70 at -7 dB, a little below the sustain
    // level of 0.5, which is about -6 dB, and stays there.
    EXPECT_NEAR(held[20], std::pow(10, -2 / 20.0), 1e-9);
    EXPECT_NEAR(held[70], std::pow(10, -7 / 20.0), 1e-9);
    EXPECT_EQ(held[99], held[70]);

    // The release begins at -7 dB and falls by 1 dB in 5 frames.
    envelope.SetEnd(100);
    const auto released = levels(envelope, 340, 1);
    EXPECT_NEAR(released[50], std::pow(10, -17 / 20.0), 1e-9);
    EXPECT_GT(released[294], 0);
    EXPECT_EQ(released[330], 0);
}

TEST(Envelopes, releaseFromWhereTheyAre)
{
    for (const bool isExponential : { false, true }) {
        CADSR envelope;
        envelope.SetParam({ .attack = 100, .release = 100, .isExponential = isExponential });
        // 40 of 100 frames into the attack the level is 0.4. The release must start from there and
        // not jump to the full level first.
        envelope.skip(40);
        envelope.endNow(50);
        const auto released = levels(envelope, 200, 1);
        EXPECT_NEAR(released[0], 0.4, 1e-9);
        for (size_t frame = 1; frame < released.size(); ++frame)
            ASSERT_LE(released[frame], released[frame - 1]);
        EXPECT_EQ(released.back(), 0);
        EXPECT_FALSE(envelope.isSounding());
    }
}

TEST(Envelopes, leaveSoundsAloneWithoutTimes)
{
    CADSR envelope;
    envelope.SetParam({});
    EXPECT_EQ(envelope.stretch(), CADSR::kNoRelease);
    EXPECT_EQ(levels(envelope, 100), std::vector<double>(100, 1));
}

TEST(Envelopes, beginMidway)
{
    CADSR whole;
    CADSR late;
    // Frame 60 lies in the decay, which begins at 30 + 10 = 40. The release at 150 is still ahead,
    // so both envelopes must also agree on where that starts.
    const CADSR::Times times { .attack = 30, .hold = 10, .decay = 50, .sustain = 0.2, .releaseStart = 150 };
    whole.SetParam(times);
    late.SetParam(times, 60);
    const auto expected = levels(whole, 200, 1);
    EXPECT_EQ(levels(late, 140, 1), std::vector<double>(expected.begin() + 60, expected.end()));
}

TEST(Fades, curve)
{
    EXPECT_DOUBLE_EQ(Fade(100, 0).at(25), 0.25);
    EXPECT_DOUBLE_EQ(Fade(100, 0, Fade::Out).at(25), 0.75);
    // This is 1/7, where the straight line has 1/4: a positive curve rises more slowly at first.
    EXPECT_DOUBLE_EQ(Fade(100, 10).at(25), 250.0 / 1750);
    for (const Long curve : { -30, -10, 0, 10, 30 }) {
        for (const auto direction : { Fade::In, Fade::Out }) {
            const Fade fade(100, curve, direction);
            EXPECT_DOUBLE_EQ(fade.at(0), direction == Fade::Out);
            EXPECT_DOUBLE_EQ(fade.at(100), direction == Fade::In);
        }
    }
    EXPECT_EQ(Fade().at(0), 1);
}

TEST(Fades, crossfade)
{
    // 101 frames, so that both ends of a fade of length 100 are included. At frame 25 the result
    // is 0.25 * 1 + 0.75 * 3 = 2.5.
    const std::vector<float> one(101, 1);
    const std::vector<float> other(101, 3);
    std::vector<float> faded(101);
    Fade(100, 0).XProcess(faded.data(), one.data(), other.data(), 0, 101);
    EXPECT_FLOAT_EQ(faded[25], 2.5F);
    for (const Long curve : { -10, 10, 30 }) {
        Fade(100, curve).XProcess(faded.data(), one.data(), other.data(), 0, 101);
        EXPECT_EQ(faded[0], 3);
        EXPECT_EQ(faded[100], 1);
    }
}

TEST(Fades, haveAboutEqualPower)
{
    EXPECT_EQ(CalcEqPowerGain(0, 10), 0);
    // Halfway this is about 0.706, close to the square root of one half, at which two equal parts
    // add up to the full power.
    EXPECT_DOUBLE_EQ(CalcEqPowerGain(1, 2), 24.0 / 34);
    EXPECT_EQ(CalcEqPowerGain(10, 10), 1);
}
