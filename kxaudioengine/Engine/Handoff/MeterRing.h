// Passes the peaks of one stream from the real-time thread to the host's meters.
#pragma once

#include <array>
#include <atomic>

#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

// The real-time thread accumulates peaks in the entry at `write` until its end position, then advances, unless the next
// entry has not been read yet. The host reads the entries from `read` up to, but not including, `write`.
struct MeterRing {
    struct Entry {
        Position endPos = 0;
        std::array<float, kNumChannelSlots> peak {};
    };
    std::array<Entry, 8> entries;
    std::atomic<uint32_t> read = 0;
    std::atomic<uint32_t> write = 0;
};

}  // namespace kxaudioengine
