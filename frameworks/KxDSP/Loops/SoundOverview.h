// A waveform overview: minimum and maximum of each step, for both channels combined. One thread, which may be a
// real-time thread, adds data, while others read.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "frameworks/KxDSP/KxDSPDataSources.h"

class SoundOverview {
public:
    // Allocates room for `capacity` frames. `framesPerStep` must be a power of 2.
    SoundOverview(int64_t capacity, int32_t framesPerStep);
    // The smallest step size with which a file of that length needs a few megabytes at most.
    static int32_t stepFor(int64_t frames);

    int64_t capacity() const { return m_capacity; }
    int32_t framesPerStep() const { return m_framesPerStep; }

    // Adds frames from `start` on, extending the minimum and maximum of their steps. With `replaces`, the steps are
    // recalculated; the frames must then cover whole steps.
    void add(int64_t start, std::span<const float> left, std::span<const float> right, bool replaces = false);

    // The minimum and maximum from `start` to `end`, with the resolution of the steps; zeros if nothing was added
    // there.
    KxDSPWaveViewData extremes(int64_t start, int64_t end) const;

private:
    // Number of cells of the level below that are combined into one cell.
    static constexpr int64_t kFanOut = 32;
    static constexpr size_t kNumLevels = 3;
    using Cell = std::atomic<uint32_t>;  // minimum and maximum as signed 16-bit numbers

    static uint32_t pack(int low, int high) { return uint32_t(uint16_t(low)) << 16 | uint16_t(high); }
    static int lowOf(uint32_t cell) { return int16_t(cell >> 16); }
    static int highOf(uint32_t cell) { return int16_t(cell & 0xFFFF); }
    static void widen(Cell& cell, int low, int high);
    void summarise(size_t level, int64_t index);
    void gather(size_t level, int64_t from, int64_t to, int& low, int& high) const;

    const int64_t m_capacity;
    const int32_t m_framesPerStep;
    std::array<int64_t, kNumLevels> m_sizes {};
    std::array<std::unique_ptr<Cell[]>, kNumLevels> m_levels;
};
