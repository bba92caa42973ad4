// A stopwatch for code. It leaves out what starting and stopping cost, and averages over several runs:
//
//     WsNanoTimer timer;
//     for (...) {
//         timer.start();
//         ...
//         timer.stop();
//     }
//     logText(timer.description());      // "2.5ms"
//
// A timer belongs to one thread.
#pragma once

#include <cstdint>
#include <string>

#include "platform/base/Clock.h"

class WsNanoTimer {
public:
    // `clock` answers nanoseconds.
    explicit WsNanoTimer(uint64_t (*clock)() = nanosecondsNow);

    // Only when not running.
    void start();
    // Only when running.
    void stop();
    bool isRunning() const { return m_isRunning; }

    // Forgets all runs.
    void reset();

    // Sets by how many runs the sum is divided. Only when not running.
    void setLoopcounter(int32_t count);

    // The time since start() while running; else the average run, or -1 when none has ended.
    int64_t nanoseconds() const;
    // The same in the unit that fits.
    std::string description() const;

private:
    uint64_t (*m_clock)();
    uint64_t m_startTime = 0;
    uint64_t m_sumTime = 0;
    uint64_t m_internalCorrection = 0;
    int32_t m_loopCounter = 0;
    bool m_isRunning = false;
};
