// Sample positions in 32-bit interfaces: the lower half of a 64-bit frame count. They wrap around every 2^32 frames
// (about a day at 48 kHz), so compare two of them only with framesBetween().
#pragma once

#include <cstdint>

constexpr int32_t wrapped(int64_t position) { return int32_t(uint32_t(position)); }

// The positions must be less than 2^31 frames apart. Negative if `to` is earlier.
constexpr int32_t framesBetween(int32_t from, int32_t to) { return int32_t(uint32_t(to) - uint32_t(from)); }

constexpr int32_t advanced(int32_t position, int32_t frames) { return int32_t(uint32_t(position) + uint32_t(frames)); }

// Returns the 64-bit frame count closest to `reference` whose lower half is `position`.
constexpr int64_t unwrapped(int32_t position, int64_t reference)
{
    return reference + framesBetween(wrapped(reference), position);
}
