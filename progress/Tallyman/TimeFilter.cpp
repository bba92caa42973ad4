/*
 * Samples the progress of a hidden bar at short intervals and has it shown as soon as the work
 * looks slow.
 */
#include "progress/Tallyman/TimeFilter.h"

std::optional<std::chrono::milliseconds> TimeFilter::wait(std::optional<double> fraction)
{
    using Seconds = std::chrono::duration<double>;
    constexpr double slowRate = 0.5;  // fraction of the work per second
    constexpr Seconds soon(0.25);

    const int sample = m_numAsked++ - 1;
    if (sample < 0)
        return patience;
    if (!fraction || sample > numSamples)
        return std::nullopt;
    if (sample > 0) {
        // Sample 2 is due after 750 + 2 * 50 = 850 ms; a fraction of 0.34 then means a rate of
        // 0.4, which is too slow.
        const double rate = *fraction / Seconds(patience + sample * interval).count();
        if (*fraction < m_lastFraction || rate < slowRate)
            return std::nullopt;
        // After 1250 ms, a fraction of 0.75 means a rate of 0.6 and 0.42 s left: show the bar.
        if (sample == numSamples)
            return Seconds((1 - *fraction) / rate) > soon ? std::nullopt : std::optional(patience);
    }
    m_lastFraction = *fraction;
    return interval;
}
