// Monotonic time for measurements and deadlines. Real-time safe unless noted.
#pragma once

#include <cstdint>
#include <ctime>

inline uint64_t nanosecondsOf(clockid_t clock)
{
    timespec time {};
    clock_gettime(clock, &time);
    return uint64_t(time.tv_sec) * 1'000'000'000 + uint64_t(time.tv_nsec);
}

inline uint64_t nanosecondsNow() { return nanosecondsOf(CLOCK_MONOTONIC); }

inline uint64_t microsecondsNow() { return nanosecondsNow() / 1000; }

// CPU time of the calling thread: does not grow while the thread waits, or while others have its core.
inline uint64_t threadNanoseconds() { return nanosecondsOf(CLOCK_THREAD_CPUTIME_ID); }

// Total time that the machine has been suspended since boot. The monotonic clock stops during suspend.
inline uint64_t microsecondsAsleep()
{
    timespec withSleep {};
    clock_gettime(CLOCK_BOOTTIME, &withSleep);
    const uint64_t sinceStart = uint64_t(withSleep.tv_sec) * 1'000'000 + uint64_t(withSleep.tv_nsec) / 1000;
    const uint64_t awake = microsecondsNow();
    return sinceStart > awake ? sinceStart - awake : 0;
}

// The audio engine's time unit: ticks of 1/60 s. They wrap around, so compare them by their difference.
inline uint32_t ticksNow() { return static_cast<uint32_t>(microsecondsNow() * 60 / 1'000'000); }

// Sleeps for `ticks` ticks of 1/60 s. Not real-time safe.
void sleepTicks(uint32_t ticks);
void sleepMicroseconds(uint64_t microseconds);
