/*
 * Adds up the corrected lengths of the runs and divides the sum by their number. The constructor
 * first times ten empty runs, whose average becomes the correction that stop() takes off later
 * ones. description() picks the unit for the result.
 */
#include "corvina/Offered/UI/WsNanoTimer.h"

#include <algorithm>
#include <cstdio>

namespace {

std::string format(const char* unit, double value)
{
    char text[64];
    std::snprintf(text, sizeof text, "%.1f%s", value, unit);
    return text;
}

}  // namespace

WsNanoTimer::WsNanoTimer(uint64_t (*clock)()) : m_clock(clock)
{
    for (int i = 0; i < 10; ++i) {
        start();
        stop();
    }
    // Must come before reset(), which clears the ten runs. The correction was still 0 while they
    // were timed.
    m_internalCorrection = static_cast<uint64_t>(nanoseconds());
    reset();
}

void WsNanoTimer::start()
{
    if (m_isRunning)
        return;
    m_startTime = m_clock();
    m_isRunning = true;
}

void WsNanoTimer::stop()
{
    if (!m_isRunning)
        return;
    const uint64_t run = m_clock() - m_startTime;
    // With a correction of 40, a run of 30 adds 0 instead of wrapping around below zero.
    m_sumTime += run - std::min(run, m_internalCorrection);
    ++m_loopCounter;
    m_isRunning = false;
}

void WsNanoTimer::reset()
{
    m_loopCounter = 0;
    m_isRunning = false;
    m_sumTime = 0;
}

void WsNanoTimer::setLoopcounter(int32_t count)
{
    // One run around a loop of 1000 passes, then a count of 1000, gives the time per pass.
    if (!m_isRunning)
        m_loopCounter = count;
}

int64_t WsNanoTimer::nanoseconds() const
{
    if (m_isRunning)
        return static_cast<int64_t>(m_clock() - m_startTime);
    return m_loopCounter > 0 ? static_cast<int64_t>(m_sumTime / static_cast<uint64_t>(m_loopCounter)) : -1;
}

std::string WsNanoTimer::description() const
{
    // 499 gives "499ns" and 500 gives "0.5us"; 2500000 is 2500us, which is not below 500, so it
    // becomes "2.5ms".
    const auto value = static_cast<uint64_t>(nanoseconds());
    if (value <= 499)
        return std::to_string(value) + "ns";
    const double microseconds = static_cast<double>(value) / 1000;
    if (microseconds < 500)
        return format("us", microseconds);
    const double milliseconds = microseconds / 1000;
    return milliseconds < 500 ? format("ms", milliseconds) : format("s", milliseconds / 1000);
}
