/*
 * Numbers are written in both byte orders and compared with bytes worked out by hand, then read
 * back, and a reader is driven past the end of its data.
 */
#include "platform/base/Bytes.h"

#include <gtest/gtest.h>

#include <array>

TEST(Bytes, numbersStandInTheOrderThatIsNamed)
{
    ByteWriter big(ByteOrder::Big), little(ByteOrder::Little);
    big.write<uint16_t>(0x0102);
    big.write<float>(1.0F);
    little.write<int32_t>(-2);
    little.write<double>(-0.5);
    // 1.0F has the bits 0x3F800000, so 3F 80 00 00 follows the two bytes of 0x0102.
    EXPECT_EQ(big.data(), (std::vector<uint8_t> { 1, 2, 0x3F, 0x80, 0, 0 }));
    EXPECT_EQ(little.data(), (std::vector<uint8_t> { 0xFE, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0xE0, 0xBF }));

    ByteReader reader(little.data(), ByteOrder::Little);
    EXPECT_EQ(reader.read<int32_t>(), -2);
    EXPECT_EQ(reader.read<double>(), -0.5);
    EXPECT_FALSE(reader.failed());
}

TEST(Bytes, nothingIsReadPastTheEnd)
{
    const std::array<uint8_t, 3> data { 1, 2, 3 };
    ByteReader reader(data);
    EXPECT_EQ(reader.read<uint16_t>(), 0x0102);
    // Only the byte 3 is left where two are wanted, so the result is 0 and not a number made from
    // half of the data.
    EXPECT_EQ(reader.read<uint16_t>(), 0);
    EXPECT_TRUE(reader.failed());
    EXPECT_EQ(reader.read<uint8_t>(), 0) << "a failed reader stays failed";

    ByteReader huge(data);
    EXPECT_TRUE(huge.readBytes(SIZE_MAX).empty());
    EXPECT_TRUE(huge.failed());
}
