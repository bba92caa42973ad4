// A device position with its time stamp, in one word so that threads can share it without locks.
#pragma once

#include <atomic>

#include "kxaudioengine/Engine/Position.h"
#include "platform/base/Clock.h"

inline namespace kxaudioengine {

struct DeviceMoment {
    Long position = 0;  // wrapped
    uint32_t time = 0;  // the lower half of microsecondsNow()

    static DeviceMoment now(Position position) { return {wrapped(position), uint32_t(microsecondsNow())}; }

    // Extrapolates the current device position. `reference` is any position of the last hours, and resolves the wrapped
    // value.
    Position positionNow(Long rate, Position reference) const
    {
        const uint32_t elapsed = uint32_t(microsecondsNow()) - time;
        return unwrapped(position, reference) + int64_t(elapsed) * rate / 1'000'000;
    }
};

}  // namespace kxaudioengine
static_assert(std::atomic<DeviceMoment>::is_always_lock_free);
