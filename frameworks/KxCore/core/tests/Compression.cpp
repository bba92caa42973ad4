/*
 * Round-trips byte vectors through compressedData and decompressedData and checks both the bytes
 * and the failures. Decompression yields an optional-like result: it is empty when the input is
 * cut, has extra bytes, or would exceed the size limit given as second argument. The inputs range
 * from nothing to 300 MiB.
 */
#include "frameworks/KxCore/core/Compression.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using Data = std::vector<uint8_t>;

// The seed is fixed, so a failure can be repeated. Such bytes hardly compress, unlike the runs of
// 'a'.
Data noise(size_t size)
{
    std::minstd_rand random(1);
    Data data(size);
    for (auto& byte : data)
        byte = static_cast<uint8_t>(random() >> 8);
    return data;
}

TEST(Compression, GivesBackWhatItWasGiven)
{
    for (const auto& data : {Data(), Data {7}, Data(5'000'000, 'a'), noise(300'000)}) {
        const auto compressed = compressedData(data);
        EXPECT_EQ(decompressedData(compressed), data);
        EXPECT_EQ(decompressedData(compressed, data.size()), data);
        // A limit one byte short must fail. Empty data is left out, as its size() - 1 would wrap
        // to the largest size_t.
        EXPECT_TRUE(data.empty() || !decompressedData(compressed, data.size() - 1));
    }
}

TEST(Compression, ReportsWhatIsNotWhole)
{
    const auto data = noise(2'000);
    const auto compressed = compressedData(data);
    // Starts at 0, so an empty input must be reported too.
    for (size_t size = 0; size < compressed.size(); ++size)
        ASSERT_FALSE(decompressedData(std::span(compressed).first(size))) << "cut off after " << size;

    for (size_t at = 0; at < compressed.size(); ++at) {
        auto damaged = compressed;
        damaged[at] ^= 0x10;
        const auto result = decompressedData(damaged);
        ASSERT_TRUE(!result || result == data) << "damaged at " << at;  // a few bits of the format mean nothing
    }
    auto longer = compressed;
    longer.push_back(0);
    EXPECT_FALSE(decompressedData(longer));
}

TEST(Compression, StopsWhereDataWouldFillTheMemory)
{
    const auto bomb = compressedData(Data(100'000'000));
    EXPECT_LT(bomb.size(), 100'000U);
    EXPECT_FALSE(decompressedData(bomb, 1'000'000));

    // From a certain size on it is measured before memory is taken.
    const Data large(size_t(300) << 20, 'a');
    const auto compressed = compressedData(large);
    EXPECT_FALSE(decompressedData(compressed, large.size() - 1));
    EXPECT_TRUE(decompressedData(compressed, large.size()) == large);
}

}  // namespace
