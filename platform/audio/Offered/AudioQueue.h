// Plays 16-bit stereo sound of any rate on the device that the system prefers, from three buffers in turn.
//
//     AudioQueue queue(32000, 1024, [&](std::span<int16_t> buffer) { ... });    // left and right in turn
//     queue.start();
//
// From any thread but those that play.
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

    // Calls `fill` for each buffer at once, and again whenever one has been played: then on a thread of its own, which
    // plays. The buffer still holds its old sound.
    AudioQueue(double rate, uint32_t framesPerBuffer, std::function<void(std::span<int16_t>)> fill);
    // When it returns, `fill` is not running and will not be called.
    ~AudioQueue();
    AudioQueue(const AudioQueue&) = delete;
    AudioQueue& operator=(const AudioQueue&) = delete;

    // False when there is no device.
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

    // The device's thread. Its frames lie between the last frame of the queue and the next one.
    double m_step = 1;  // frames of the queue for each of the device
    double m_phase = 1;
    size_t m_sample = 0;  // of the current buffer, to be taken next
    std::array<float, 2> m_last {};
    std::array<float, 2> m_next {};

    std::atomic<bool> m_ends = false;
    Semaphore m_wake;
    std::optional<RealTimeThread> m_thread;
    std::unique_ptr<AudioStream> m_stream;
};
