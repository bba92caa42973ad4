/*
 * Checks that chunks of loop metadata are swapped in place between the host's byte order and
 * big-endian. Each test fills a struct, swaps it and reads the raw bytes at fixed offsets, so it
 * also pins the layout of the structs.
 */
#include "frameworks/KxCore/core/LoopMetadata.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/base/Bytes.h"

using namespace tagging;

TEST(LoopMetadata, recordsAreStoredBigEndian)
{
    BasicTaggingChunk basic { 1, 8, 60, 2, 3, 4, 1, { 7 } };
    SwapBasicTaggingChunkToBig(&basic);
    // The first two fields take four bytes each, the next five take two, and the last is a single
    // byte that stays as it is.
    const std::vector<uint8_t> stored { 0, 0, 0, 1, 0, 0, 0, 8, 0, 60, 0, 2, 0, 3, 0, 4, 0, 1, 7 };
    EXPECT_TRUE(std::equal(stored.begin(), stored.end(), reinterpret_cast<const uint8_t*>(&basic)));

    CategoryChunk category;
    category.version = 1;
    category.numDescriptors = 258;
    SwapCategoryChunkToBig(&category);
    const auto* bytesOfCategory = reinterpret_cast<const uint8_t*>(&category);
    EXPECT_EQ(bytes::loadBig<uint32_t>(bytesOfCategory), 1U);
    EXPECT_EQ(bytes::loadBig<uint16_t>(bytesOfCategory + 220), 258);
}

TEST(LoopMetadata, transientsGoToFilesAndBack)
{
    // One entry more than numEntries says, to show where swapping stops.
    struct {
        TransientsChunk chunk;
        TransientEntry entries[3];
    } record;
    record.chunk.version = 1;
    record.chunk.numEntries = 2;
    for (auto& entry : record.entries)
        entry = { 1, 0, 0x01020304, {} };
    const auto* stored = reinterpret_cast<const uint8_t*>(&record);

    SwapBasicTransientsChunkToBig(&record.chunk, sizeof(record));
    EXPECT_EQ(bytes::loadBig<int32_t>(stored + 72), 2);
    // Entries begin at 76 and take 24 bytes, so this is the position of entries[1].
    EXPECT_EQ(bytes::loadBig<uint32_t>(stored + 76 + 24 + 4), 0x01020304U);
    EXPECT_EQ(record.entries[2].position, 0x01020304U) << "past the count";
    SwapBasicTransientsChunkToHost(&record.chunk, sizeof(record));
    EXPECT_EQ(record.chunk.numEntries, 2);
    EXPECT_EQ(record.entries[1].position, 0x01020304U);

    // A count from a file may say anything.
    record.chunk.numEntries = 0x7FFFFFFF;
    // The size leaves out the last entry, so it has to stop the swap before the count does.
    SwapBasicTransientsChunkToBig(&record.chunk, sizeof(record) - sizeof(TransientEntry));
    EXPECT_EQ(record.entries[2].position, 0x01020304U);
}
