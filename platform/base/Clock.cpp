/*
 * Both functions block the calling thread; ticks become whole microseconds, rounded down: 1 gives
 * 16666.
 */
#include "platform/base/Clock.h"

#include <chrono>
#include <thread>

void sleepTicks(uint32_t ticks) { sleepMicroseconds(uint64_t(ticks) * 1'000'000 / 60); }

void sleepMicroseconds(uint64_t microseconds)
{
    std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
}
