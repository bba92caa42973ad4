// How the host's thread takes a mutex that a disk thread may hold while its disk hangs.
#pragma once

#include <mutex>

#include "platform/base/Clock.h"

inline namespace kxaudioengine {

constexpr uint64_t kDiskPatience = 5'000'000;  // microseconds

// Without the mutex when the time was up. (std::timed_mutex does the same, but the thread sanitizer does not know it.)
inline std::unique_lock<std::mutex> lockPatiently(std::mutex& mutex)
{
    std::unique_lock lock(mutex, std::try_to_lock);
    for (const uint64_t start = microsecondsNow(); !lock && microsecondsNow() - start < kDiskPatience;) {
        sleepMicroseconds(500);
        (void)lock.try_lock();
    }
    return lock;
}

}  // namespace kxaudioengine
