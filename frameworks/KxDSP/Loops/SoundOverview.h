// A small picture of a long sound: the lowest and the highest sample of each step, in both channels together. One thread
// adds to it, which may be one that plays, while any other reads.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "frameworks/KxDSP/KxDSPDataSources.h"

class SoundOverview {
public:
    // Has room for so many frames, in steps of that length, which is a power of 2. Allocates.
    SoundOverview(int64_t capacity, int32_t framesPerStep);
    // The finest steps for a file of that length that take a few megabytes at most.
    static int32_t stepFor(int64_t frames);

    int64_t capacity() const { return m_capacity; }
    int32_t framesPerStep() const { return m_framesPerStep; }

    // Frames from `start` on, which widen the steps that they fall into; or, with `replaces`, whole steps anew.
    void add(int64_t start, std::span<const float> left, std::span<const float> right, bool replaces = false);
    void clear();

    // The extremes of the frames from `start` to `end`, as far as the steps tell; zeros where nothing was added.
    KxDSPWaveViewData extremes(int64_t start, int64_t end) const;

private:
    // Each level has one cell for so many of the level below.
    static constexpr int64_t kFanOut = 32;
    static constexpr size_t kNumLevels = 3;
    using Cell = std::atomic<uint32_t>;  // both extremes, as signed 16-bit numbers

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
