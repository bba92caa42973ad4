/*
 * Tests the null device, which plays without hardware: stepped by hand into a file that is then
 * measured, running by its own clock at normal and higher speed, and asked for things that it must
 * refuse.
 */
#include "platform/audio/NullDevice.h"

#include <gtest/gtest.h>

#include <atomic>

#include "platform/audio/AudioDevices.h"
#include "platform/audio/tests/Tone.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

TEST(NullDevice, playsAToneIntoAFile)
{
    const TemporaryFolder folder;
    const auto file = folder.path() / "tone.wav";
    AudioDevices devices;
    auto& device = devices.nullDevice();
    // At speed 0 the blocks are left to step(), so the length of the file is exact: 100 blocks of
    // 480 frames are 48000.
    device.setSpeed(0);
    Tone tone {.rate = *device.rate()};
    const auto stream
        = device.open({.hasInputs = true, .hasOutputs = true, .frames = 480, .procedure = std::ref(tone)});
    ASSERT_TRUE(stream && stream->start());
    ASSERT_TRUE(device.record(file));
    device.step(100);
    ASSERT_TRUE(device.stopRecording());

    const auto sound = measureSound(file);
    EXPECT_EQ(sound.frames, 48000);
    EXPECT_NEAR(sound.frequency, 440, 2);
    EXPECT_NEAR(sound.peak, 0.5, 0.001);
    EXPECT_EQ(tone.dirtyOutputs, 0) << "outputs are cleared before each call";
}

TEST(NullDevice, keepsTimeAndStopsWhenToldTo)
{
    AudioDevices devices;
    auto& device = devices.nullDevice();
    device.setRate(48000);
    std::atomic<int> blocks = 0;
    const auto count = [&blocks](const AudioBlock&) { ++blocks; };
    const auto stream = device.open({.hasOutputs = true, .frames = 240, .procedure = count});
    ASSERT_TRUE(stream);
    // A busy machine can only make it slower.
    const auto timeOfBlock = [&](int numBlocks) {
        blocks = 0;
        const auto time = timeOf([&] {
            EXPECT_TRUE(stream->start());
            EXPECT_TRUE(eventually([&] { return blocks >= numBlocks; }));
            stream->stop();
        });
        // Between n blocks there are n - 1 intervals. The count is read after stop(), as more than
        // numBlocks may have come by then.
        return time / (blocks - 1);
    };
    const auto inRealTime = timeOfBlock(100);
    // 240 frames at 48000 Hz last 5 ms, so a lower mean would show a clock that runs fast.
    EXPECT_GT(inRealTime.count(), 4.9);
    reportTime("A block of 5 ms", inRealTime, Milliseconds(6));
    EXPECT_TRUE(staysTrue([&, played = blocks.load()] { return blocks == played; }));

    device.setSpeed(20);
    // At 20 times the speed a block lasts 0.25 ms. The upper limit below is tried repeatedly,
    // since a busy machine may exceed it.
    EXPECT_GT(timeOfBlock(200).count(), 0.24);
    EXPECT_TRUE(eventually([&] { return timeOfBlock(200).count() < 2.5; })) << "faster than real time";
}

TEST(NullDevice, refusesWhatItCannotDo)
{
    AudioDevices devices;
    auto& device = devices.nullDevice();
    const auto nothing = [](const AudioBlock&) {};
    EXPECT_FALSE(device.open({.hasOutputs = true, .frames = 100'000, .procedure = nothing}));
    EXPECT_FALSE(device.setRate(12345));
    auto output = device.open({.hasOutputs = true, .frames = 64, .procedure = nothing});
    // This stream is a temporary, closed again at the end of the statement, while output keeps its
    // side taken for the next check.
    EXPECT_TRUE(device.open({.hasInputs = true, .frames = 64, .procedure = nothing})) << "the other side is free";
    EXPECT_FALSE(device.open({.hasOutputs = true, .frames = 64, .procedure = nothing}));
    output.reset();
    EXPECT_TRUE(device.open({.hasOutputs = true, .frames = 64, .procedure = nothing}));
    EXPECT_FALSE(device.record("/nowhere/at/all.wav"));
}
