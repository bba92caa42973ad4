// The peaks of one stream on their way from the real-time thread to the host's meters.
#pragma once

#include <array>
#include <atomic>

#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

// The real-time thread collects in the entry at `write` until its end position is reached, and then moves on unless the
// next entry is still to be read. The host reads entries from `read` up to, not including, `write`.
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
