// Measures how long code takes, as the average of several runs. Subtracts the time that start() and stop() take:
//
//     WsNanoTimer timer;
//     for (...) {
//         timer.start();
//         ...
//         timer.stop();
//     }
//     logText(timer.description());      // "2.5ms"
//
// Not thread-safe.
#pragma once

#include <cstdint>
#include <string>

#include "platform/base/Clock.h"

class WsNanoTimer {
public:
    // `clock` returns nanoseconds.
    explicit WsNanoTimer(uint64_t (*clock)() = nanosecondsNow);

    // No effect while it is running.
    void start();
    // No effect while it is stopped.
    void stop();
    bool isRunning() const { return m_isRunning; }

    // Discards all runs.
    void reset();

    // Sets the number of runs for the average. No effect while it is running.
    void setLoopcounter(int32_t count);

    // While running, the time since start(); otherwise the average of the runs, or -1 if there are none.
    int64_t nanoseconds() const;
    // The same as a text with a suitable unit.
    std::string description() const;

private:
    uint64_t (*m_clock)();
    uint64_t m_startTime = 0;
    uint64_t m_sumTime = 0;
    uint64_t m_internalCorrection = 0;
    int32_t m_loopCounter = 0;
    bool m_isRunning = false;
};
