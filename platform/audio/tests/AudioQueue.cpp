/*
 * Plays a 400 Hz sine through an AudioQueue at 32000 Hz into the null device at 48000 Hz and
 * measures the recorded file, where a wrong rate or a buffer out of turn would show.
 */
#include "platform/audio/Offered/AudioQueue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <numbers>

#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

TEST(AudioQueue, playsItsBuffersInTurnAtTheirRate)
{
    const TemporaryFolder folder;
    const auto file = folder.path() / "queue.wav";
    AudioDevices devices;
    devices.nullDevice().setRate(48000);
    std::atomic<int> position = 0;
    std::optional<AudioQueue> queue;
    queue.emplace(32000, 2048, [&position](std::span<int16_t> buffer) {
        // Only the even samples, the left side, are written, 80 frames to a wave; the right side
        // must stay silent. 16384 of 32768 gives the peak of 0.5.
        for (size_t i = 0; i < buffer.size(); i += 2, ++position)
            buffer[i] = static_cast<int16_t>(16384 * std::sin(2 * std::numbers::pi * 400 * position / 32000));
    });
    ASSERT_TRUE(devices.nullDevice().record(file));
    ASSERT_TRUE(queue->start());
    EXPECT_TRUE(eventually([&] { return position > 20'000; }));
    queue.reset();
    ASSERT_TRUE(devices.nullDevice().stopRecording());

    const auto left = measureSound(file);
    EXPECT_NEAR(left.frequency, 400, 4);
    EXPECT_NEAR(left.peak, 0.5, 0.005);
    EXPECT_EQ(measureSound(file, 2).peak, 0);
}
