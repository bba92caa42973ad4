// A position that a device has reached, and when: together in one word that threads can share.
#pragma once

#include <atomic>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/base/Clock.h"

inline namespace kxaudioengine {

struct DeviceMoment {
    Long position = 0;  // frames
    uint32_t time = 0;  // the lower half of microsecondsNow()

    static DeviceMoment now(Long position) { return { position, uint32_t(microsecondsNow()) }; }

    // Where the device is now if it has played on.
    int64_t positionNow(Long rate) const
    {
        const uint32_t elapsed = uint32_t(microsecondsNow()) - time;
        return position + int64_t(elapsed) * rate / 1'000'000;
    }
};

}  // namespace kxaudioengine
static_assert(std::atomic<DeviceMoment>::is_always_lock_free);

// Positions wrap.
constexpr Long advanced(Long position, Long frames) { return Long(uint32_t(position) + uint32_t(frames)); }
