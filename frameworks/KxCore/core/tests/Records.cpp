/*
 * Checks byte swapping driven by layout tables, the swapping of transient records behind a header,
 * and a CRC that can be computed in pieces. Swaps are done in both directions, and the second has
 * to restore the first bytes.
 */
#include "frameworks/KxCore/core/ByteSwap.h"
#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Bytes.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

TEST(Records, fieldsAreReversedAsTheLayoutSays)
{
    const std::array<uint8_t, 10> source { 1, 2, 3, 4, 'a', 'b', 5, 6, 7, 8 };
    // A positive number reverses that many bytes, a negative one passes them unchanged, and 0 ends
    // the layout.
    constexpr int8_t kLayout[] = { 4, -2, 2, 0 };
    std::array<uint8_t, 10> result {};
    SwapData(result.data(), source.data(), kLayout, 10);
    EXPECT_EQ(result, (std::array<uint8_t, 10> { 4, 3, 2, 1, 'a', 'b', 6, 5, 7, 8 }));

    TabIntelSwap(result.data(), kLayout);
    EXPECT_EQ(result, source);

    // The limit of 6 leaves two bytes for the second field, too few to reverse.
    constexpr int8_t kTooLong[] = { 4, 4, 4, 4, 0 };
    SwapData(result.data(), source.data(), kTooLong, 6);
    EXPECT_EQ(result, (std::array<uint8_t, 10> { 4, 3, 2, 1, 'a', 'b', 5, 6, 7, 8 })) << "a cut field stays as it is";
}

TEST(Records, transientsAreReadInTheOrderOfTheFile)
{
    // A header of 1024 bytes, two records of 36, and 20 bytes that make no whole record.
    std::vector<uint8_t> data(1024 + 2 * 36 + 20, 9);
    bytes::storeBig<int64_t>(&data[1024 + 36], 4711);
    bytes::storeBig<float>(&data[1024 + 36 + 8], 0.75F);
    const auto file = data;

    SwapTransientCallback(data.data(), int32_t(data.size()), 1);
    int64_t position = 0;
    float value = 0;
    std::memcpy(&position, &data[1024 + 36], 8);
    std::memcpy(&value, &data[1024 + 36 + 8], 4);
    EXPECT_EQ(position, 4711);
    EXPECT_EQ(value, 0.75F);
    SwapTransientCallback(data.data(), int32_t(data.size()), 0);
    EXPECT_EQ(data, file);
}

TEST(Records, checksumsContinue)
{
    EXPECT_EQ(JxCRC32(0, "123456789", 9), 0xCBF43926U);
    EXPECT_EQ(JxCRC32(JxCRC32(0, "1234", 4), "56789", 5), 0xCBF43926U);
}
