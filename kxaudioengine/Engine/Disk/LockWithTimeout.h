// Locks a mutex with a timeout, for the host thread: a disk thread may hold the mutex while its disk hangs.
#pragma once

#include <mutex>

#include "platform/base/Clock.h"

inline namespace kxaudioengine {

constexpr uint64_t kDiskTimeout = 5'000'000;  // microseconds

// Returns an unlocked lock after the timeout. (std::timed_mutex does the same, but the thread sanitizer does not know it.)
inline std::unique_lock<std::mutex> lockWithTimeout(std::mutex& mutex)
{
    std::unique_lock lock(mutex, std::try_to_lock);
    for (const uint64_t start = microsecondsNow(); !lock && microsecondsNow() - start < kDiskTimeout;) {
        sleepMicroseconds(500);
        (void)lock.try_lock();
    }
    return lock;
}

}  // namespace kxaudioengine
