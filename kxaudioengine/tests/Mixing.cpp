// Signals of different formats on their way into each other.
#include "kxaudioengine/Engine/Playing/Mixing.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <deque>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"

namespace {

constexpr Long kFrames = 16;

// One bus with one way into it at unity level. Tests build signals of constants, mix or convert
// them, and read the result back as one value per channel.
class MixingTest : public testing::Test {
protected:
    MixingTest()
    {
        CMDConfiguration::reset();
        CMDConfiguration::SelectFeature(kFeatureSurround, true);
        scratch.allocate(kFrames);
        parts.sizes.primingLength = 2048;
        parts.state.stereoStreams = 1;
        // The memory gets the channels of both large formats up front, so the bus can grow to a
        // wider format while it is being mixed.
        bus.memory->addChannels(GetChannelIDBitMask(kBus7_1) | GetChannelIDBitMask(kBus5_1));
        planned.stream = &bus;
        planned.kind = kBusStream;
        planned.memory = bus.memory.get();
        way.volume->setLevels(kUnityLevel, kUnityLevel);
    }
    ~MixingTest() override { CMDConfiguration::reset(); }

    // A signal that holds a constant in each slot, in the order of the slots.
    MDProcInfo signal(TAudioBusFormat format, std::vector<float> values)
    {
        MDProcInfo made { .format = format };
        auto value = values.begin();
        // Goes through the slots and gives the next value to each one the format has. If there are
        // fewer values than slots, the rest keep a null pointer. The samples belong to buffers, so
        // the pointers hold until the test ends.
        for (int slot = 0; slot < kNumChannelSlots && value != values.end(); ++slot) {
            if (hasSlot(format, slot)) {
                made.channels[size_t(slot)] = buffers.emplace_back(size_t(kFrames), *value).data();
                ++value;
            }
        }
        return made;
    }
    // What the slots of a format hold at the end of the block.
    static std::vector<float> valuesOf(const Channels& channels, TAudioBusFormat format)
    {
        std::vector<float> values;
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            // Reads the last frame, so a loop that stops short of the block's end is noticed. A
            // slot without memory shows up as -1.
            if (hasSlot(format, slot))
                values.push_back(channels[size_t(slot)] ? channels[size_t(slot)][kFrames - 1] : -1);
        }
        return values;
    }
    // Uses the format that the block itself records, so the number of values shows how far the bus
    // has grown.
    std::vector<float> busValues()
    {
        Channels channels {};
        for (int slot = 0; slot < kNumChannelSlots; ++slot)
            channels[size_t(slot)] = bus.memory->blockAt(0).channel(slot);
        return valuesOf(channels, TAudioBusFormat(bus.memory->blockAt(0).format.get()));
    }

    EngineParts parts;
    RoutingPlan plan;
    LevelScratch scratch;
    // Refers to the members above it, so it must stay below them.
    const ProcessBlock block { parts, plan, scratch, kDeviceLevel, 0, kFrames };
    std::deque<std::vector<float>> buffers;

    struct Bus : MDStream {
        Bus() : MDStream(nullptr, 0, kBusStream, false) { memory = std::make_shared<ChannelMemory>(2, 1024); }
    } bus;
    PlannedStream planned;
    // Both sides lead to the same bus, and the volume is the bus's own, so changes pushed into it
    // act on this way.
    PlannedDestination way { .first = &planned, .second = &planned, .volume = &bus.mainOutput().volume };
};

TEST_F(MixingTest, convertsFormats)
{
    // One over the square root of two, the gain with which rear channels join the front. Quad 1,
    // 2, 0, 4 gives a right channel of 2 + 4 * 0.7071 = 4.83. Mono is the mean of both sides, (1 +
    // 4.83) / 2 = 2.91.
    const float soft = 0.70710678F;
    const struct {
        TAudioBusFormat source;
        std::vector<float> values;
        TAudioBusFormat target;
        std::vector<float> expected;  // by channel slot
    } cases[] = {
        { kBusStereo, { 1, 3 }, kBusMono, { 2 } },
        { kBusMono, { 5 }, kBusStereo, { 5, 5 } },
        { kBusMono, { 5 }, kBus5_1, { 5, 5, 5, 5, 5, 0 } },
        { kBusStereo, { 1, 3 }, kBusQuad, { 1, 3, 1, 3 } },
        { kBusStereo, { 1, 3 }, kBusLCRS, { 1, 3, 2, 2 } },
        { kBusStereo, { 1, 3 }, kBus6_1, { 1, 3, 1, 3, 2, 2, 0 } },
        { kBusStereo, { 1, 3 }, kBus7_1, { 1, 3, 1, 3, 1, 3, 2, 0 } },
        { kBusStereo, { 1, 3 }, kBus7_1Front, { 1, 3, 1, 3, 2, 0, 1, 3 } },
        { kBusQuad, { 1, 2, 0, 4 }, kBusStereo, { 1, 2 + 4 * soft } },
        { kBusQuad, { 1, 2, 0, 4 }, kBusMono, { 1.5F + 2 * soft } },
    };
    for (const auto& [source, values, target, expected] : cases) {
        MDProcInfo converted = signal(source, values);
        // Copies the pointers but not the samples. If the conversion wrote into its source
        // buffers, the check at the end of the loop would see it through this copy.
        const MDProcInfo before = converted;
        MDConvertBusFormat(block, converted, target);
        const auto result = valuesOf(converted.channels, target);
        ASSERT_EQ(result.size(), expected.size());
        for (size_t i = 0; i < result.size(); ++i)
            EXPECT_NEAR(result[i], expected[i], 1e-5) << source << " to " << target << ", channel " << i;
        EXPECT_EQ(valuesOf(before.channels, source), values) << "others get the signal as it was";
    }
}

TEST(SampleLoops, saturateOnlyWhatIsTooLoud)
{
    for (const float limit : {1.0F, 4.0F}) {
        // Edge cases that must pass unchanged: both zeros, a denormal number and the limit itself.
        // The sine below grows but stays under the limit.
        std::vector<float> sound {0.0F, -0.0F, 1e-40F, limit, -limit};
        for (int i = 0; i < 1000; ++i)
            sound.push_back(limit * std::sin(float(i)) * float(i) / 1000);
        auto after = sound;
        saturate(after.data(), Long(after.size()), limit);
        // Compared as bytes, because -0.0 and 0.0 are equal as floats and a lost sign would go
        // unnoticed.
        EXPECT_EQ(std::memcmp(after.data(), sound.data(), sound.size() * sizeof(float)), 0) << "not one bit is new";

        float last = limit;
        for (const float loud : {1.001F, 1.5F, 10.0F, 1e10F, 1e37F}) {
            float samples[] {loud * limit, -loud * limit};
            saturate(samples, 2, limit);
            EXPECT_GT(samples[0], last);
            EXPECT_LE(samples[0], 1.5F * limit);
            EXPECT_EQ(samples[1], -samples[0]);
            // Louder input must give louder output, up to 1.5 times the limit. Near that ceiling
            // floats can no longer tell two inputs apart, so the bar stops at 1.4 times the limit:
            // 1e10 and 1e37 may give the same sample.
            last = std::min(samples[0], 1.4F * limit);
        }
    }
}

TEST_F(MixingTest, aBusGrowsWithWhatJoinsIt)
{
    AddToMix(block, way, signal(kBusMono, { 1 }), true);
    EXPECT_EQ(busValues(), std::vector<float>({ 1 }));
    // The bus turns stereo and its mono 1 is spread to both channels before the new signal is
    // added: 1 + 2 = 3 and 1 + 4 = 5. Quad then copies 3 and 5 to the rear and adds 1 to each.
    AddToMix(block, way, signal(kBusStereo, { 2, 4 }), true);
    EXPECT_EQ(busValues(), std::vector<float>({ 3, 5 })) << "the mono sound stays in both channels";
    AddToMix(block, way, signal(kBusQuad, { 1, 1, 1, 1 }), true);
    EXPECT_EQ(busValues(), std::vector<float>({ 4, 6, 4, 6 }));
    // A narrower signal does not shrink the bus: the mono 1 is spread to all four channels.
    AddToMix(block, way, signal(kBusMono, { 1 }), true);
    EXPECT_EQ(busValues(), std::vector<float>({ 5, 7, 5, 7 }));
    EXPECT_TRUE(bus.memory->blockAt(0).isWritten());
}

TEST_F(MixingTest, volumesChangeAtTheirFrame)
{
    EventCell* change = parts.cells.take();
    // Frame 8 lies in the middle of the block. Only the second level is set to unity, so the left
    // channel falls silent exactly there, without a ramp, and the right one plays on to the end.
    change->time = 8;
    change->second = kUnityLevel;
    way.volume->changes.push(change);
    AddToMix(block, way, signal(kBusStereo, { 1, 1 }), true);
    const float* left = bus.memory->blockAt(0).channel(0);
    EXPECT_EQ(left[7], 1);
    EXPECT_EQ(left[8], 0);
    EXPECT_EQ(bus.memory->blockAt(0).channel(1)[15], 1);
}

}  // namespace
