// Ring buffer for interleaved audio, from a real-time thread to a disk thread.
#pragma once

#include <atomic>
#include <span>

#include "kxaudioengine/Engine/Streams/EngineMemory.h"

inline namespace kxaudioengine {

class SoundRing {
public:
    // Empty if the allocation has failed.
    SoundRing(int channels, Long frames) : m_channels(channels), m_frames(frames), m_samples(channels * frames) {}
    explicit operator bool() const { return bool(m_samples); }
    int channels() const { return m_channels; }

    // Real-time thread. A null channel is silent. Returns false, and adds nothing, if there is not enough room.
    bool add(std::span<const float* const> channels, Long frames)
    {
        const uint64_t end = m_added.load(std::memory_order_relaxed);
        if (end + uint64_t(frames) - m_taken.load(std::memory_order_acquire) > uint64_t(m_frames))
            return false;
        auto place = Long(end % uint64_t(m_frames));
        for (Long i = 0; i < frames; ++i) {
            float* frame = m_samples.data() + int64_t(place) * m_channels;
            for (int channel = 0; channel < m_channels; ++channel)
                frame[channel] = channels[size_t(channel)] ? channels[size_t(channel)][i] : 0;
            if (++place == m_frames)
                place = 0;
        }
        m_added.store(end + uint64_t(frames), std::memory_order_release);
        return true;
    }

    // Reading thread: the oldest frames that are contiguous in memory, valid until take() releases them.
    std::span<const float> waiting() const
    {
        const uint64_t begin = m_taken.load(std::memory_order_relaxed);
        const auto place = Long(begin % uint64_t(m_frames));
        const auto count = std::min<int64_t>(numWaiting(), m_frames - place);
        return {m_samples.data() + int64_t(place) * m_channels, size_t(count * m_channels)};
    }
    void take(Long frames) { m_taken.fetch_add(uint64_t(frames), std::memory_order_release); }

    // Thread-safe.
    int64_t numWaiting() const
    {
        const uint64_t taken = m_taken.load(std::memory_order_acquire);
        return int64_t(m_added.load(std::memory_order_acquire) - taken);
    }

private:
    const int m_channels;
    const Long m_frames;
    SoundBuffer m_samples;
    alignas(64) std::atomic<uint64_t> m_added = 0;
    alignas(64) std::atomic<uint64_t> m_taken = 0;
};

}  // namespace kxaudioengine
