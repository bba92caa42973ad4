/*
 * Checks the converters between float samples and packed samples of one to four bytes in either
 * byte order. GetConvertFloatToN and GetConvertNToFloat choose a function by width and byte order;
 * its last argument is a second channel, or null for a single buffer. The parameterised tests run
 * the same values through each format, into a separate buffer, in place and split into stereo,
 * while the others pin exact bytes, rounding and limits.
 */
#include "frameworks/KxCore/core/ByteSwap.h"
#include "frameworks/KxCore/core/SampleConverters.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

namespace {

// A width of 4 means 32-bit integers and -4 means 32-bit floats, so the sign matters to the
// converters but not to the size in memory.
struct Format {
    int bytes;  // as the converters take it
    bool littleEndian;
    size_t width() const { return static_cast<size_t>(std::abs(bytes)); }
};

// GoogleTest calls this to name the format when a test fails.
void PrintTo(const Format& format, std::ostream* out)
{
    *out << format.bytes << (format.littleEndian ? " little-endian" : " big-endian");
}

class Samples : public testing::TestWithParam<Format> {};

// Whole numbers of the format's width, spread over its range; the extremes are among them. Not a multiple of any block.
std::vector<float> exactValues(size_t width)
{
    const int bits = std::min<int>(24, static_cast<int>(width) * 8);  // what a float holds
    // For one byte this is 128, so values run from -128/128 to 127/128. 1.0 is not among them, as
    // it would be clamped and not come back.
    const int32_t limit = 1 << (bits - 1);
    std::minstd_rand random;
    std::uniform_int_distribution<int32_t> any(-limit, limit - 1);
    std::vector<float> values { -1.0F, static_cast<float>(limit - 1) / static_cast<float>(limit), 0.0F };
    while (values.size() < 1002)
        values.push_back(static_cast<float>(any(random)) / static_cast<float>(limit));
    return values;
}

std::vector<uint8_t> packed(const Format& format, const std::vector<float>& values)
{
    std::vector<uint8_t> data(values.size() * format.width());
    GetConvertFloatToN(format.bytes, format.littleEndian)(data.data(), values.data(), int64_t(values.size()), nullptr);
    return data;
}

TEST_P(Samples, comeBackAsTheyWere)
{
    const auto values = exactValues(GetParam().width());
    const auto data = packed(GetParam(), values);
    std::vector<float> back(values.size());
    GetConvertNToFloat(GetParam().bytes, GetParam().littleEndian)(back.data(), data.data(), int64_t(back.size()), nullptr);
    EXPECT_EQ(back, values);
}

TEST_P(Samples, areConvertedInPlace)
{
    const auto values = exactValues(GetParam().width());
    const auto data = packed(GetParam(), values);
    const auto count = int64_t(values.size());

    // Packed samples are never wider than a float, so they fit. On the way back narrow samples
    // grow: writing the first float over one-byte samples covers four of them, so the converter
    // must not overwrite what it has yet to read.
    auto buffer = values;
    GetConvertFloatToN(GetParam().bytes, GetParam().littleEndian)(buffer.data(), buffer.data(), count, nullptr);
    EXPECT_EQ(std::memcmp(buffer.data(), data.data(), data.size()), 0);
    GetConvertNToFloat(GetParam().bytes, GetParam().littleEndian)(buffer.data(), buffer.data(), count, nullptr);
    EXPECT_EQ(buffer, values);
}

// As file playback does: the packed stereo samples lie in the buffer that gets the left channel.
TEST_P(Samples, areSplitIntoTwoChannelsAndJoinedInPlace)
{
    const auto values = exactValues(GetParam().width());
    const auto data = packed(GetParam(), values);
    const size_t frames = values.size() / 2;

    // Twice as long as the left channel needs, because it first holds the packed samples of both.
    std::vector<float> left(values.size()), right(frames);
    std::memcpy(left.data(), data.data(), data.size());
    GetConvertNToFloat(GetParam().bytes, GetParam().littleEndian)(left.data(), left.data(), int64_t(frames), right.data());
    for (size_t i = 0; i < frames; ++i) {
        ASSERT_EQ(left[i], values[2 * i]) << i;
        ASSERT_EQ(right[i], values[2 * i + 1]) << i;
    }
    GetConvertFloatToN(GetParam().bytes, GetParam().littleEndian)(left.data(), left.data(), int64_t(frames), right.data());
    EXPECT_EQ(std::memcmp(left.data(), data.data(), data.size()), 0);
}

TEST_P(Samples, changeByteOrderAsAWhole)
{
    const auto values = exactValues(GetParam().width());
    auto data = packed(GetParam(), values);
    // One-byte samples have no byte order. Their two formats differ in the top bit, 0xC0 against
    // 0x40 for 0.5, so here the swap has to flip that bit.
    ProcessSwapIntel(data.data(), int32_t(values.size()), 0, int32_t(GetParam().width()) * 8);
    EXPECT_EQ(data, packed({ GetParam().bytes, !GetParam().littleEndian }, values));
}

INSTANTIATE_TEST_SUITE_P(All, Samples,
                         testing::Values(Format { 1, true }, Format { 1, false }, Format { 2, true }, Format { 2, false },
                                         Format { 3, true }, Format { 3, false }, Format { 4, true }, Format { 4, false },
                                         Format { -4, true }, Format { -4, false }));

TEST(SampleConverters, packAsFilesDo)
{
    const std::vector<float> values { 0.5F, -1.0F };
    // 0.5 * 128 = 64, and the unsigned format adds 128, which gives 0xC0. -1.0 becomes 0.
    EXPECT_EQ(packed({ 1, true }, values), (std::vector<uint8_t> { 0xC0, 0x00 })) << "unsigned";
    EXPECT_EQ(packed({ 1, false }, values), (std::vector<uint8_t> { 0x40, 0x80 }));
    EXPECT_EQ(packed({ 2, true }, values), (std::vector<uint8_t> { 0, 0x40, 0, 0x80 }));
    EXPECT_EQ(packed({ 3, false }, values), (std::vector<uint8_t> { 0x40, 0, 0, 0x80, 0, 0 }));
    EXPECT_EQ(packed({ 4, false }, values), (std::vector<uint8_t> { 0x40, 0, 0, 0, 0x80, 0, 0, 0 }));
    EXPECT_EQ(packed({ -4, false }, values), (std::vector<uint8_t> { 0x3F, 0, 0, 0, 0xBF, 0x80, 0, 0 }));
}

TEST(SampleConverters, holdWhatIsTooLoudAndSilenceWhatIsNoNumber)
{
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Loud values stop at 32767 and -32768, while NaN and infinity become 0. The last three show
    // rounding to the nearest step: 0.4 gives 0, 0.6 gives 1 and -0.6 gives -1.
    const std::vector<float> values { 1.0F, 7.0F, -7.0F, std::nanf(""), kInfinity, 0.4F / 32768, 0.6F / 32768, -0.6F / 32768 };
    EXPECT_EQ(packed({ 2, false }, values),
              (std::vector<uint8_t> { 0x7F, 0xFF, 0x7F, 0xFF, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0xFF, 0xFF }));
    // The result is 2^31 - 128, the largest float below 2^31, as 2^31 - 1 has no exact float.
    EXPECT_EQ(packed({ 4, false }, { 1.0F }), (std::vector<uint8_t> { 0x7F, 0xFF, 0xFF, 0x80 }));

    // Float samples are checked on reading as well: -900 is already taken for garbage and
    // silenced, while 16 passes unchanged.
    std::vector<float> floats {std::nanf(""), -kInfinity, 1e30F, -900, 16, 2.5F};
    GetConvertNToFloat(-4, true)(floats.data(), floats.data(), 6, nullptr);
    EXPECT_EQ(floats, (std::vector<float> {0, 0, 0, 0, 16, 2.5F}));
}

TEST(SampleConverters, answerUnknownWidthsWithSilence)
{
    std::vector<float> floats(3, 1.0F);
    GetConvertNToFloat(8, true)(floats.data(), floats.data(), 3, nullptr);
    EXPECT_EQ(floats, std::vector<float>(3, 0.0F));
    // The null destination shows that nothing may be written for an unknown width.
    GetConvertFloatToN(8, true)(nullptr, floats.data(), 3, nullptr);
}

}  // namespace
