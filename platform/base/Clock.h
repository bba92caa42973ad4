// Time that only runs forward, for measuring and for deadlines. From any thread, the playing ones too.
#pragma once

#include <cstdint>
#include <ctime>

inline uint64_t nanosecondsNow()
{
    timespec time {};
    clock_gettime(CLOCK_MONOTONIC, &time);
    return uint64_t(time.tv_sec) * 1'000'000'000 + uint64_t(time.tv_nsec);
}

inline uint64_t microsecondsNow() { return nanosecondsNow() / 1000; }

// How long the machine has slept since it started, during which that time stood still.
inline uint64_t microsecondsAsleep()
{
    timespec withSleep {};
    clock_gettime(CLOCK_BOOTTIME, &withSleep);
    const uint64_t sinceStart = uint64_t(withSleep.tv_sec) * 1'000'000 + uint64_t(withSleep.tv_nsec) / 1000;
    const uint64_t awake = microsecondsNow();
    return sinceStart > awake ? sinceStart - awake : 0;
}

// Ticks of 1/60 s, in which the audio engine states its waits. They wrap: compare by difference.
inline uint32_t ticksNow() { return static_cast<uint32_t>(microsecondsNow() * 60 / 1'000'000); }

// Lets the calling thread sleep for `ticks` ticks of 1/60 s. Not for playing threads.
void sleepTicks(uint32_t ticks);
void sleepMicroseconds(uint64_t microseconds);
