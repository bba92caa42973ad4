/*
 * Reduces audio to minima and maxima in three levels of atomic cells, where a cell sums up 32
 * cells of the level below. add() writes the finest cell of each step and carries the result
 * upwards, and extremes() lets gather() climb to coarse cells, so that long ranges need few reads.
 * All access is relaxed: a cell holds both numbers in one word, so a reader never gets halves of
 * two updates.
 */
#include "frameworks/KxDSP/Loops/SoundOverview.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr float kScale = 32767;

}  // namespace

SoundOverview::SoundOverview(int64_t capacity, int32_t framesPerStep)
    : m_capacity(std::max<int64_t>(capacity, 0)), m_framesPerStep(framesPerStep)
{
    // One extra cell takes a last step that is not full: 100 frames in steps of 16 need 7 cells.
    int64_t size = m_capacity / m_framesPerStep + 1;
    for (size_t level = 0; level < kNumLevels; ++level) {
        m_sizes[level] = size;
        m_levels[level] = std::make_unique<Cell[]>(size_t(size));
        size = size / kFanOut + 1;
    }
}

int32_t SoundOverview::stepFor(int64_t frames)
{
    constexpr int64_t mostSteps = 1 << 20;
    constexpr int64_t finest = 16;
    // 48,000,000 frames give 45 + 1 = 46, rounded up to 64, and so 750,000 steps.
    return int32_t(std::bit_ceil(uint64_t(std::max(finest, frames / mostSteps + 1))));
}

// Empty cells are 0.
void SoundOverview::widen(Cell& cell, int low, int high)
{
    const uint32_t now = cell.load(std::memory_order_relaxed);
    if (now != 0) {
        low = std::min(low, lowOf(now));
        high = std::max(high, highOf(now));
    }
    cell.store(pack(low, high), std::memory_order_relaxed);
}

void SoundOverview::summarise(size_t level, int64_t index)
{
    const int64_t end = std::min((index + 1) * kFanOut, m_sizes[level - 1]);
    Cell& cell = m_levels[level][size_t(index)];
    // Starts from empty, because widen() can only extend and a replaced step may have become
    // quieter.
    cell.store(0, std::memory_order_relaxed);
    for (int64_t below = index * kFanOut; below < end; ++below) {
        const uint32_t part = m_levels[level - 1][size_t(below)].load(std::memory_order_relaxed);
        widen(cell, lowOf(part), highOf(part));
    }
}

void SoundOverview::add(int64_t start, std::span<const float> left, std::span<const float> right, bool replaces)
{
    const int64_t end = std::min(start + int64_t(left.size()), m_capacity);
    for (int64_t frame = start; frame < end;) {
        const int64_t step = frame / m_framesPerStep;
        const int64_t next = std::min((step + 1) * m_framesPerStep, end);
        // Reversed limits, so that the first sample sets both.
        float low = 1;
        float high = -1;
        for (; frame < next; ++frame) {
            const float first = left[size_t(frame - start)];
            const float second = right[size_t(frame - start)];
            low = std::min({low, first, second});
            high = std::max({high, first, second});
        }
        const int lowest = int(std::lround(std::clamp(low, -1.0F, 1.0F) * kScale));
        const int highest = int(std::lround(std::clamp(high, -1.0F, 1.0F) * kScale));
        Cell& cell = m_levels[0][size_t(step)];
        if (replaces)
            cell.store(pack(lowest, highest), std::memory_order_relaxed);
        else
            widen(cell, lowest, highest);
        // Goes upwards, as summarise() reads the level below: step 2000 belongs to cell 62, then
        // to cell 1.
        for (int64_t above = step / kFanOut, level = 1; size_t(level) < kNumLevels; ++level, above /= kFanOut) {
            if (replaces)
                summarise(size_t(level), above);
            else
                widen(m_levels[size_t(level)][size_t(above)], lowest, highest);
        }
    }
}

// Uses cells of the level above wherever they are completely within the range.
void SoundOverview::gather(size_t level, int64_t from, int64_t to, int& low, int& high) const
{
    const bool hasAbove = level + 1 < kNumLevels;
    while (from < to) {
        if (hasAbove && from % kFanOut == 0 && to - from >= kFanOut) {
            // From 10 to 100, cells 10 to 31 are read singly, 32 to 95 as cells 1 and 2 of the
            // level above, and 96 to 99 singly again.
            const int64_t whole = to / kFanOut;
            gather(level + 1, from / kFanOut, whole, low, high);
            from = whole * kFanOut;
            continue;
        }
        const uint32_t cell = m_levels[level][size_t(from++)].load(std::memory_order_relaxed);
        low = std::min(low, lowOf(cell));
        high = std::max(high, highOf(cell));
    }
}

KxDSPWaveViewData SoundOverview::extremes(int64_t start, int64_t end) const
{
    start = std::clamp<int64_t>(start, 0, m_capacity);
    end = std::clamp<int64_t>(end, 0, m_capacity);
    if (start >= end)
        return {};
    int low = 32767;
    int high = -32767;
    // The end is exclusive: with steps of 16, an end of 32 reads cells 0 and 1, but not 2.
    gather(0, start / m_framesPerStep, (end - 1) / m_framesPerStep + 1, low, high);
    return {float(low) / kScale, float(high) / kScale};
}
