/*
 * Sends an impulse through one speaker of a surround format at a time, mixes it down to stereo in
 * place, and compares both outputs with the gains expected for that speaker's position.
 */
#include <gtest/gtest.h>

#include "frameworks/KxDSP/CDownMixer.h"

namespace {

TEST(DownMixing, hearsEverySpeakerFromWhereItStands)
{
    struct Case {
        TAudioBusFormat format;
        int channel;  // the slot that sounds
        float left;
        float right;
    };
    // The square root of one half: a centre speaker gives half its power to each side.
    const float soft = 0.70710678F;
    for (const auto& [format, channel, left, right] : {
             Case { kBus5_1, kChannelLeft, 1, 0 },
             Case { kBus5_1, kChannelRight, 0, 1 },
             Case { kBus5_1, kChannelCentre, soft, soft },
             Case { kBus5_1, kChannelLeftSurround, soft, 0 },
             Case { kBus5_1, kChannelLowFrequency, 0, 0 },
             Case { kBusQuad, kChannelRight, 0, 1 },
             Case { kBusLCRS, kChannelCentreSurround, 0.5F, 0.5F },
             Case { kBus7_1, kChannelRightSide, 0, 1 },
         }) {
        CDownMixer mixer;
        mixer.Coefficients(kBusStereo, format, AngleForChannelTab(kBusStereo), AngleForChannelTab(format));
        float sound[8][3] = {};
        float* channels[8];
        for (int i = 0; i < 8; ++i) {
            channels[i] = sound[i];
            // The slot is looked up in the format's channel order; the first condition keeps the
            // index within it. The buffers beyond the format stay silent.
            if (i < channelCount(format) && channelOrder(format)[size_t(i)] == channel)
                sound[i][2] = 1;
        }
        mixer.Process(channels, channels, 3);
        EXPECT_NEAR(sound[0][2], left, 1e-6) << format << " " << channel;
        EXPECT_NEAR(sound[1][2], right, 1e-6) << format << " " << channel;
        // The impulse is in the last of the three frames, so sound in the first one would be
        // misplaced.
        EXPECT_EQ(sound[0][0], 0.0F);
    }
}

}  // namespace
