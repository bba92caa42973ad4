#include <gtest/gtest.h>

#include "kxaudioengine/tests/Sampler/PlayedSampler.h"

TEST(SamplerPlaying, soundsASineWithoutAnInstrument)
{
    PlayedSampler played;
    played.press(69);
    played.play(0.5);
    EXPECT_NEAR(played.frequency(), 440, 0.05);
    EXPECT_NEAR(played.peak(), std::pow(10, -9 / 20.0), 0.01);
    played.release(69);
    played.play(0.1);
    EXPECT_LT(played.peak(0, 0.05), 1e-6);
}
