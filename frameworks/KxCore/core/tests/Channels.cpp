/*
 * Checks that bus formats, channel masks and layout tags agree with each other. The first test
 * goes through the formats by number and compares their masks with their channel counts; the
 * second converts formats to layout tags and back, then tries tags written by hand.
 */
#include "frameworks/KxCore/core/ChannelLayout.h"

#include <gtest/gtest.h>

#include <bit>
#include <set>

namespace {

TAudioBusFormat format(int number) { return static_cast<TAudioBusFormat>(number); }

TEST(Channels, everyFormatHasChannelsOfItsOwn)
{
    std::set<uint32_t> masks;
    for (int i = 1; i < kNumBusFormats; ++i) {
        const uint32_t mask = GetChannelIDBitMask(format(i));
        EXPECT_EQ(std::popcount(mask), channelCount(format(i))) << i;
        // insert reports false for a mask that an earlier format already had.
        EXPECT_TRUE(masks.insert(mask).second) << i;
        EXPECT_EQ(busFormatForMask(mask), i);
        EXPECT_EQ(std::popcount(channelBitmap(format(i))), channelCount(format(i))) << i;
    }
    EXPECT_EQ(GetChannelIDBitMask(kBusStereo), 3U);
    EXPECT_EQ(channelBitmap(kBus5_1), 0x3FU) << "the usual channel mask of 5.1";
    EXPECT_EQ(channelBitmap(kBus7_1), 0x63FU);
    for (int none : { -1, 0, 9 }) {
        EXPECT_EQ(GetChannelIDBitMask(format(none)), 0U);
        EXPECT_EQ(channelCount(format(none)), 0);
    }
}

TEST(Channels, layoutTagsMeanTheFormatThatTheyAreWrittenFor)
{
    int32_t ids[8];
    for (int i : { 1, 2, 3, 4, 5, 6, 8 })
        EXPECT_EQ(FindFormatForAudioChannelLayoutTag(channelLayoutTag(format(i)), ids), i);
    EXPECT_EQ(channelLayoutTag(kBus7_1), kLayoutUseBitmap);

    // The lower 16 bits of a tag are its channel count, here 6; the last two of the eight ids are
    // therefore filler.
    EXPECT_EQ(FindFormatForAudioChannelLayoutTag(124 << 16 | 6, ids), kBus5_1);
    EXPECT_EQ(std::vector<int32_t>(ids, ids + 8), (std::vector<int32_t> { 7, 0, 1, 4, 5, 8, 11, 11 })) << "centre first";
    EXPECT_EQ(FindFormatForAudioChannelLayoutTag(113 << 16 | 3, ids), kBusUnknown);
    EXPECT_EQ(ids[2], kChannelCentre) << "speakers are known also where no format fits";
    EXPECT_EQ(FindFormatForAudioChannelLayoutTag(12345, ids), kBusUnknown);
    // The array still holds the ids of the previous call, so an unknown tag has to overwrite them.
    EXPECT_EQ(ids[0], kChannelNone);
}

}  // namespace
