// Positions in sound that pass through interfaces with 32 bits: the lower half of a 64-bit count of frames. It wraps
// every 2^32 frames, which is a day at 48 kHz, so compare two of them with framesBetween() only.
#pragma once

#include <cstdint>

constexpr int32_t wrapped(int64_t position) { return int32_t(uint32_t(position)); }

// Both lie less than 2^31 frames apart. Below 0 when `to` is the earlier one.
constexpr int32_t framesBetween(int32_t from, int32_t to) { return int32_t(uint32_t(to) - uint32_t(from)); }

constexpr int32_t advanced(int32_t position, int32_t frames) { return int32_t(uint32_t(position) + uint32_t(frames)); }

// The count closest to `reference` that `position` can stand for.
constexpr int64_t unwrapped(int32_t position, int64_t reference)
{
    return reference + framesBetween(wrapped(reference), position);
}
