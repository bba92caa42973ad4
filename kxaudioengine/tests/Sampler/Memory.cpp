// Where the memory for samples comes from.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "kxaudioengine/Sampler/Samples/CMDVMManager.h"
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace {

constexpr uint64_t kMemoryMB = 8192;
constexpr size_t kSegment = 8 << 20;

// Memory of which segments give all, unless a test stores other settings.
class SampleMemory : public testing::Test {
protected:
    SampleMemory() { store({ { "UseCM", 0 } }); }
    // Takes the stored settings away again, so that they do not reach other tests.
    ~SampleMemory() override { settings::install(nullptr); }

    static void store(const Setting::Dictionary& values) { settings::setValue("OVTVMManager", values); }

    static CMDVMManager::SVMBlock* filled(CMDVMManager& memory, size_t size, int value)
    {
        auto* block = memory.Allocate(size, CMDVMManager::kCaching);
        if (block) {
            // Locks the block only while writing. A block that stayed locked could not be moved to
            // close a gap.
            std::memset(memory.Lock(block), value, size);
            memory.Unlock(block);
        }
        return block;
    }
    // The value of all bytes, or -1.
    static int valueIn(CMDVMManager& memory, CMDVMManager::SVMBlock* block, size_t size)
    {
        const auto* bytes = static_cast<const uint8_t*>(memory.Lock(block));
        const bool isSame = std::all_of(bytes, bytes + size, [=](uint8_t byte) { return byte == bytes[0]; });
        // Takes the value before Unlock, as the address holds only while the block is locked.
        const int value = isSame ? bytes[0] : -1;
        memory.Unlock(block);
        return value;
    }
};

}  // namespace

TEST_F(SampleMemory, comesFromTheHeapFirstAndThenFromSegments)
{
    store({ { "MinCMSizeMB", 3071 } });  // one megabyte from the heap
    CMDVMManager memory(kMemoryMB);
    // 640 segments of 8 MB are 5120 MB, which leaves 3072 of the 8192 MB. The setting above is one
    // less than that.
    EXPECT_EQ(memory.maxSegments(), 640U);
    auto* first = memory.Allocate(1 << 20, CMDVMManager::kCaching);
    EXPECT_EQ(memory.AllocatedVMSize(), 0U);
    // The first block has used up the heap's megabyte. This one opens a segment, which counts with
    // its full 8 MB.
    auto* second = memory.Allocate(1 << 20, CMDVMManager::kCaching);
    EXPECT_EQ(memory.AllocatedVMSize(), kSegment);
    // What may not lie in segments, or is too large for one.
    auto* third = memory.Allocate(kSegment, CMDVMManager::kStreaming);
    auto* fourth = memory.Allocate(kSegment + 1, CMDVMManager::kCaching);
    EXPECT_EQ(memory.AllocatedVMSize(), kSegment);
    for (auto* block : { first, second, third, fourth }) {
        ASSERT_NE(block, CMDVMManager::NoHandle);
        memory.Free(block);
    }
}

TEST_F(SampleMemory, isOnlyTheHeapsOnASmallMachine)
{
    CMDVMManager memory(4096);
    // With 4096 MB the option stays 0, even when a host asks for it.
    memory.SetOption(CMDVMManager::kPossible, 1);
    EXPECT_EQ(memory.GetOption(CMDVMManager::kPossible), 0U);
    auto* block = filled(memory, 100, 1);
    EXPECT_EQ(valueIn(memory, block, 100), 1);
    EXPECT_EQ(memory.AllocatedVMSize(), 0U);
    memory.Free(block);
}

TEST_F(SampleMemory, closesGapsWhenTheirRoomIsNeededAndNobodyUsesTheSegment)
{
    constexpr size_t quarter = kSegment / 4;
    CMDVMManager memory(kMemoryMB);
    auto* first = filled(memory, quarter, 1);
    auto* middle = filled(memory, quarter, 2);
    auto* last = filled(memory, quarter, 3);
    // The lock pins the block and gives the address to compare with later.
    const auto* place = memory.Lock(last);
    memory.Free(middle);
    // A block as large as a segment cannot share one, so a second segment is opened and filled.
    auto* beside = filled(memory, kSegment, 4);
    EXPECT_EQ(memory.AllocatedVMSize(), 2 * kSegment) << "moved a block that is in use";
    memory.Unlock(last);

    // The first segment now has two gaps of 2 MB, and the second is full. These 4 MB fit without a
    // third segment only if the last block moves down.
    auto* after = filled(memory, 2 * quarter, 5);
    EXPECT_EQ(memory.AllocatedVMSize(), 2 * kSegment);
    EXPECT_NE(memory.Lock(last), place);
    memory.Unlock(last);
    // The contents have to move along with their blocks.
    EXPECT_EQ(valueIn(memory, first, quarter), 1);
    EXPECT_EQ(valueIn(memory, last, quarter), 3);
    EXPECT_EQ(valueIn(memory, beside, kSegment), 4);
    EXPECT_EQ(valueIn(memory, after, 2 * quarter), 5);

    for (auto* block : { first, last, after })
        memory.Free(block);
    // The first segment is empty again and is reused whole. It held the values 1, 3 and 5, so
    // reading 0 shows that it was cleared.
    auto* all = memory.Allocate(kSegment, CMDVMManager::kCaching);
    EXPECT_EQ(valueIn(memory, all, kSegment), 0) << "is not cleared";
    EXPECT_EQ(memory.AllocatedVMSize(), 2 * kSegment);
    memory.Free(all);
    memory.Free(beside);
}

TEST_F(SampleMemory, endsWithTheLastSegment)
{
    // 16 MB make two segments, which the first two blocks fill.
    store({ { "MinVMSizeMB", 16 }, { "MinCMSizeMB", 8192 }, { "MaxCMSizeMB", 8192 }, { "VMVerbose", 1 } });
    LogCapture log;
    CMDVMManager memory(kMemoryMB);
    auto* first = memory.Allocate(kSegment, CMDVMManager::kCaching);
    auto* second = memory.Allocate(kSegment, CMDVMManager::kCaching);
    // Drops what was logged so far, so that only the message of the failing call is compared.
    log.take();
    EXPECT_EQ(memory.Allocate(1, CMDVMManager::kCaching), CMDVMManager::NoHandle);
    EXPECT_EQ(log.take(), "Out of VM segments\n");
    // Room given back can be used at once, even after a call has failed.
    memory.Free(first);
    auto* third = memory.Allocate(1, CMDVMManager::kCaching);
    EXPECT_NE(third, CMDVMManager::NoHandle);
    memory.Free(second);
    memory.Free(third);
}

// The manager that all samples share is made here, as long as no other file's tests have run before.
TEST_F(SampleMemory, forASampleIsTheHeapsWhenThereIsNoSegmentLeft)
{
    // Counted in megabytes, this is far more than a machine has, so nothing is left for segments.
    constexpr int kAll = 1 << 30;
    store({ { "MinVMSizeMB", 0 }, { "MinCMSizeMB", kAll }, { "MaxCMSizeMB", kAll } });
    const auto audio = SampleAudio::make(1000, 2);
    ASSERT_TRUE(audio);
    // 1000 frames in 2 channels are 2000 values, so this reads the last one, which has to start as
    // silence.
    EXPECT_EQ(audio->floats()[1999], 0);
}

TEST_F(SampleMemory, storesTheSettingsThatTheHostChanges)
{
    store({ { "UseCM", 0 }, { "LRUSize", 32 } });
    // This manager lives for one statement only, so the new one below can know the option only
    // from the settings. LRUSize is there to show that storing one option keeps the others.
    CMDVMManager(kMemoryMB).SetOption(CMDVMManager::kEnable, 0);
    EXPECT_EQ(settings::value("OVTVMManager").dictionary(),
        (Setting::Dictionary { { "UseCM", 0 }, { "LRUSize", 32 }, { "Enable", 0 } }));
    EXPECT_EQ(CMDVMManager(kMemoryMB).GetOption(CMDVMManager::kEnable), 0U);
}
