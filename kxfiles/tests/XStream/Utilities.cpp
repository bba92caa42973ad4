/*
 * Checks the small helpers beneath the streams: comparing and naming formats, channel layouts,
 * reading bits, typed dictionary values and buffer lists. The tests are independent of each other,
 * build their values in memory and need no audio files. Where a helper prints, the output is
 * captured and compared as text.
 */
#include <gtest/gtest.h>

#include "kxfiles/Offered/XStream/CAOwnedBufferList.h"
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"
#include "kxfiles/Source/XStream/Utility/CADictionary.h"
#include "kxfiles/Source/XStream/Utility/CAStreamFormat.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/audio/codecs/CABitReader.h"

using audioformat::linearPCM;

namespace {

// Takes anything that can be called without arguments. Calls must not be nested, since the
// framework allows one capture of the standard output at a time.
std::string printed(auto print)
{
    testing::internal::CaptureStdout();
    print();
    return testing::internal::GetCapturedStdout();
}

}  // namespace

TEST(StreamUtilities, formatsMatchUnlessTheyDifferInWhatMatters)
{
    const auto stereo = linearPCM(44100, 2, 16, kPCMIsSigned);
    // Zero fields match anything, as the first two rows show. Flags count only where they have an
    // effect: byte order not for 8 bits, interleaving not for one channel, the sign not for
    // floats.
    const std::tuple<AudioStreamBasicDescription, AudioStreamBasicDescription, bool> cases[] = {
        {stereo, {}, true},
        {stereo, linearPCM(0, 2, 16, kPCMIsSigned | kPCMFlagsAreAllClear), true},
        {stereo, linearPCM(48000, 2, 16, kPCMIsSigned), false},
        {stereo, linearPCM(44100, 2, 16, kPCMIsSigned | kPCMIsBigEndian), false},
        {stereo, linearPCM(44100, 2, 16, kPCMIsSigned | kPCMIsNonInterleaved), false},
        {linearPCM(0, 1, 8, 0), linearPCM(0, 1, 8, kPCMIsBigEndian | kPCMIsNonInterleaved), true},
        {linearPCM(0, 1, 8, 0), linearPCM(0, 1, 8, kPCMIsSigned), false},
        {linearPCM(0, 1, 32, kPCMIsFloat), linearPCM(0, 1, 32, kPCMIsFloat | kPCMIsSigned), true},
        {linearPCM(0, 1, 32, kPCMIsFloat), linearPCM(0, 1, 32, kPCMIsSigned), false},
    };
    // The number printed on failure is that of the row, from 0.
    for (int i = 0; const auto& [a, b, matches] : cases)
        EXPECT_EQ(CAStreamFormat::Matches(a, b), matches) << i++;
}

TEST(StreamUtilities, formatsAreNamedAndPrinted)
{
    const auto packed = linearPCM(44100, 2, 16, kPCMIsSigned | kPCMIsBigEndian);
    // A frame of 8 bytes for 2 channels leaves 4 bytes per sample, but only 24 bits are used. The
    // samples are thus unpacked, and the flag puts their bits at the high end.
    const AudioStreamBasicDescription unpacked {44100, kLinearPCM, kPCMIsSigned | kPCMIsAlignedHigh, 8, 1, 8, 2, 24};
    EXPECT_EQ(CAStreamFormat::Describe(packed, false), "Mixable 2 Channel 16 Bit Signed Integer");
    EXPECT_EQ(CAStreamFormat::Describe(packed, true), "Mixable 2 Ch SInt16");
    EXPECT_EQ(CAStreamFormat::Describe(unpacked, false),
        "Mixable 2 Channel 24 Bit Little Endian Signed Integer Aligned High in 32 Bits");
    EXPECT_EQ(CAStreamFormat::Describe(unpacked, true), "Mixable 2 Ch Little Endian High SInt24/SInt32");
    EXPECT_EQ(printed([&] { CAStreamFormat::Print(unpacked, stdout, "", "A"); }),
        "A  2 ch,  44100 Hz, 'lpcm' (0x00000014) 24-bit little-endian signed integer, unpacked in 4 bytes "
        "high-aligned\n");
}

TEST(StreamUtilities, layoutsCountTheirChannelsAndCopyAllDescriptions)
{
    // Three bits of the bitmap are set, one for each channel.
    EXPECT_EQ(CAChannelLayout::ChannelCount({.tag = kLayoutUsesBitmap, .bitmap = 0b1011}), 3U);
    // The low 16 bits of the tag are the channel count, 6.
    EXPECT_EQ(CAChannelLayout(6, true).Layout().tag, 0x008B0006U);
    const CAChannelLayout three(3, false), copy(three.Layout());
    EXPECT_EQ(copy.ChannelCount(), 3U);
    // The third description lies beyond the fixed part of the structure, so a plain copy of the
    // structure would lose it.
    EXPECT_EQ(copy.Layout().descriptions()[2].label, 0xFFFFFFFF);
    EXPECT_TRUE(copy == CAChannelLayout::Create(3));
    EXPECT_FALSE(copy == CAChannelLayout::Create(4));
    EXPECT_TRUE(CAChannelLayout::FromBytes(three.Bytes()) == three);
    // Three descriptions of 20 bytes after a head of 12 need 72 bytes; with one byte less the
    // layout must be refused.
    EXPECT_FALSE(CAChannelLayout::FromBytes(three.Bytes().first(71)));
}

TEST(StreamUtilities, bitsAreReadAcrossBytesAndAsZerosPastTheEnd)
{
    const uint8_t data[] = {0xAB, 0xCD, 0xEF, 0x12, 0x34};
    CABitReader reader(data);
    EXPECT_EQ(reader.ReadBits(4), 0xAU);
    // After the first 4 bits this read begins in the middle of a byte and touches all five.
    EXPECT_EQ(reader.ReadBits(32), 0xBCDEF123U);
    // Only the 4 bits of the last digit are left, and zeros fill the rest: 0x40.
    EXPECT_EQ(reader.ReadBits(8), 0x40U);
    EXPECT_THROW(reader.ReadBits(33), int);
    // The second argument is a length in bits. Nine bits are 0xAB and the leading 1 of 0xCD,
    // followed by zeros.
    EXPECT_EQ(CABitReader(data, 9).ReadBits(16), 0xAB80U);
}

TEST(StreamUtilities, aDictionaryGivesValuesOnlyOfTheKindAskedFor)
{
    CADictionary dictionary;
    dictionary.SetValue("text", "12");
    dictionary.SetFloat64("number", 2.5);
    // A text of digits does not count as a number, nor a number as a text.
    EXPECT_FALSE(dictionary.GetSInt32("text") || dictionary.GetString("number") || dictionary.GetBool("missing"));
    // The fraction is cut off, and 2.5 becomes 2.
    EXPECT_EQ(dictionary.GetSInt32("number"), 2);
    EXPECT_EQ(dictionary.GetBool("number"), true);
    // Fixed-point numbers have 16 bits of fraction: -0x18000 is -98304, and divided by 65536 that
    // is -1.5.
    EXPECT_EQ(CANumber(-0x18000).GetFixed32(), -1.5F);
}

TEST(StreamUtilities, buffersKeepTheirContentsWhenTheyGrow)
{
    CAOwnedBufferList source(2), copies(2), view(2);
    source.Allocate(2);
    // The mark goes into the last byte of the second buffer, so losing either the offset or the
    // buffer on growth would show.
    static_cast<uint8_t*>(source.Buffers()[1].data)[1] = 0xAB;
    source.Allocate(100);
    // Sizes are rounded up to a multiple of 16: 100 becomes 112.
    EXPECT_EQ(source.Buffers()[1].byteSize, 112U);
    copies.AllocateCopy(10, source, view);
    // The copy takes the contents over and leaves the source empty, while the view points into the
    // memory of the copies and must not outlive them.
    EXPECT_EQ(source.Buffers()[1].byteSize, 0U);
    EXPECT_EQ(view.Buffers()[1].data, copies.Buffers()[1].data);
    // The printed bytes show that the mark survived both growing and copying. The byte before it
    // was not set here and must be zero.
    EXPECT_TRUE(printed([&] { CAPrintBufferList(view.Buffers(), 2, 1); }).ends_with(": 00 AB\n"));
}
