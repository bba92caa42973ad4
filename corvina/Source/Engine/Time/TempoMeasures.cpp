#include "corvina/Source/Engine/Time/TempoMeasures.h"

#include <algorithm>
#include <utility>

#include "pelionpro/core/Time/PnSong.h"

namespace {

constexpr double microsecondsPerMinute = 60e6;

}  // namespace

std::optional<double> TapTempo::tap(uint64_t time)
{
    constexpr uint64_t longestPause = 2'000'000;
    const uint64_t interval = time - m_taps[0];
    if (interval > longestPause)
        m_count = 0;
    if (m_count > 0 && double(interval) < microsecondsPerMinute / kPnHighestTempo)
        return {};
    std::shift_right(m_taps.begin(), m_taps.end(), 1);
    m_taps[0] = time;
    m_count = std::min(m_count + 1, m_taps.size());
    if (m_count < 2)
        return {};
    return microsecondsPerMinute * double(m_count - 1) / double(time - m_taps[m_count - 1]);
}

std::optional<double> ClockTempo::clock(uint64_t time)
{
    constexpr int clocksPerBeat = 24;
    const auto last = std::exchange(m_last, time);
    if (!last)
        return {};
    const uint64_t interval = time - *last;
    if (m_intervals++ == 0) {
        m_first = *last;
        m_shortest = m_longest = interval;
    }
    m_shortest = std::min(m_shortest, interval);
    m_longest = std::max(m_longest, interval);
    if (m_intervals < clocksPerBeat)
        return {};
    m_intervals = 0;
    const auto beat = double(time - m_first);
    const double mean = beat / clocksPerBeat;
    const bool isSteady = double(m_shortest) > 0.5 * mean && double(m_longest) < 1.5 * mean;
    return isSteady && PnIsTempo(microsecondsPerMinute / beat) ? std::optional(microsecondsPerMinute / beat)
                                                               : std::nullopt;
}
