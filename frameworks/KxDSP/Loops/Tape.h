// The memory of a recorded loop, which grows ahead of the recording. One thread plays and records; others may read
// meanwhile.
#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "frameworks/KxDSP/Loops/SoundOverview.h"

class Tape {
public:
    static constexpr double kMostSeconds = 120;

    explicit Tape(double sampleRate);

    const double sampleRate;
    // The loop's length; 0 for an empty tape.
    std::atomic<int64_t> length = 0;

    int64_t capacity() const { return m_capacity; }
    const std::shared_ptr<SoundOverview>& overview() const { return m_overview; }

    // ---- Threads that do not play

    // Makes room for at least so many frames.
    void growTo(int64_t frames);
    // Both channels side by side, or the left one alone.
    void copy(int64_t start, int32_t channels, std::span<float> samples) const;
    // Another one that sounds the same at that rate. It takes a second or two for the longest tape.
    std::shared_ptr<Tape> atRate(double rate) const;
    // For an empty tape that nobody plays yet. Returns how many frames it had room for.
    int64_t fill(int64_t start, std::span<const float> left, std::span<const float> right);

    // ---- The real-time thread

    // The frames that there is room for.
    int64_t room() const { return m_room; }
    struct Piece {
        float* left = nullptr;
        float* right = nullptr;
        int32_t count = 0;
    };
    // From a frame within the room up to the end of its piece of memory.
    Piece at(int64_t frame) const;
    // Looks at frames again that have been written.
    void updateOverview(int64_t start, int64_t end);

    // Other threads may read what is written.
    static void write(float& sample, float value)
    {
        std::atomic_ref(sample).store(value, std::memory_order_relaxed);
    }

private:
    static constexpr int64_t kPieceFrames = 1 << 16;
    static constexpr int32_t kFramesPerStep = 32;

    const int64_t m_capacity;
    std::vector<std::unique_ptr<float[]>> m_pieces;  // the left channel, then the right one
    std::atomic<int64_t> m_room = 0;
    std::shared_ptr<SoundOverview> m_overview;
};
