// Calls a function at a steady pace on a thread of its own: the clock of streams that no hardware drives.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "platform/base/RealTimeThread.h"
#include "platform/base/Semaphore.h"

class BlockClock {
public:
    explicit BlockClock(std::function<void()> tick);
    ~BlockClock() { stop(); }

    // From now on there is a tick every `nanoseconds`. A clock that runs already is stopped first.
    void start(uint64_t nanoseconds);
    // When it returns, the function is not running and will not be called. Not from within the function.
    void stop();

private:
    void run(uint64_t nanoseconds);

    std::function<void()> m_tick;
    Semaphore m_stop;
    std::optional<RealTimeThread> m_thread;
};
