// The memory of a recorded loop, which is enlarged ahead of the recording. One real-time thread plays and records;
// other threads can read at the same time.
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
    // The loop's length in frames; 0: empty.
    std::atomic<int64_t> length = 0;

    int64_t capacity() const { return m_capacity; }
    const std::shared_ptr<SoundOverview>& overview() const { return m_overview; }

    // ---- Not real-time safe

    // Allocates room for at least `frames` frames.
    void growTo(int64_t frames);
    // Copies both channels interleaved, or only the left one.
    void copy(int64_t start, int32_t channels, std::span<float> samples) const;
    // Returns a copy at another sample rate. Takes one or two seconds for the longest tape.
    std::shared_ptr<Tape> atRate(double rate) const;
    // Fills an empty tape that is not in use yet. Returns the number of frames for which there was room.
    int64_t fill(int64_t start, std::span<const float> left, std::span<const float> right);

    // ---- The real-time thread

    // The allocated length in frames.
    int64_t room() const { return m_room; }
    struct Piece {
        float* left = nullptr;
        float* right = nullptr;
        int32_t count = 0;
    };
    // The memory from `frame` (which must be below room()) to the end of its piece.
    Piece at(int64_t frame) const;
    // Updates the waveform overview after frames were written.
    void updateOverview(int64_t start, int64_t end);

    // Atomic, as other threads can read at the same time.
    static void write(float& sample, float value)
    {
        std::atomic_ref(sample).store(value, std::memory_order_relaxed);
    }

private:
    static constexpr int64_t kPieceFrames = 1 << 16;
    static constexpr int32_t kFramesPerStep = 32;

    const int64_t m_capacity;
    std::vector<std::unique_ptr<float[]>> m_pieces;  // left channel, followed by the right one
    std::atomic<int64_t> m_room = 0;
    std::shared_ptr<SoundOverview> m_overview;
};
