// Calls a function periodically on its own thread: the clock for streams without hardware.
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

    // Calls the function every `nanoseconds`. Restarts a running clock.
    void start(uint64_t nanoseconds);
    // Blocks until the function has returned; it is not called afterwards. Never call it from within the function.
    void stop();

private:
    void run(uint64_t nanoseconds);

    std::function<void()> m_tick;
    Semaphore m_stop;
    std::optional<RealTimeThread> m_thread;
};
