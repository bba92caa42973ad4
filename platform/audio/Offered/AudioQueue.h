// Plays 16-bit stereo sound of any sample rate on the default device, with three buffers.
//
//     AudioQueue queue(32000, 1024, [&](std::span<int16_t> buffer) { ... });    // left and right in turn
//     queue.start();
//
// Not real-time safe.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/audio/AudioDevice.h"
#include "platform/base/RealTimeThread.h"
#include "platform/base/Semaphore.h"

class AudioQueue {
public:
    static constexpr uint32_t kNumBuffers = 3;

    // Calls `fill` once for each buffer before the constructor returns; then on a real-time thread whenever a buffer
    // has been played. The buffer still contains its old samples.
    AudioQueue(double rate, uint32_t framesPerBuffer, std::function<void(std::span<int16_t>)> fill);
    // Waits for a running `fill`; it is not called afterwards.
    ~AudioQueue();
    AudioQueue(const AudioQueue&) = delete;
    AudioQueue& operator=(const AudioQueue&) = delete;

    // Returns false if there is no device.
    bool start();

private:
    void play(const AudioBlock& block);
    bool advance();
    void refill();

    const double m_rate;
    const std::function<void(std::span<int16_t>)> m_fill;
    std::array<std::vector<int16_t>, kNumBuffers> m_buffers;
    std::atomic<uint32_t> m_numFilled = kNumBuffers;
    std::atomic<uint32_t> m_numPlayed = 0;

    // Only used on the device's thread. Resamples by interpolating between the last frame of the queue and the next.
    double m_step = 1;  // queue frames per device frame
    double m_phase = 1;
    size_t m_sample = 0;  // next sample to read in the current buffer
    std::array<float, 2> m_last {};
    std::array<float, 2> m_next {};

    std::atomic<bool> m_ends = false;
    Semaphore m_wake;
    std::optional<RealTimeThread> m_thread;
    std::unique_ptr<AudioStream> m_stream;
};
