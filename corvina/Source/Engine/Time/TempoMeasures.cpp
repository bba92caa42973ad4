/*
 * Turns the arrival times of taps and clocks into tempi, and gaps between clocks into numbers of
 * lost ones. Each object remembers the times of its former calls, so it serves one stream of
 * events, whose times must not run backwards: the intervals are unsigned. LostClocks measures no
 * tempo itself and needs one from its caller.
 */
#include "corvina/Source/Engine/Time/TempoMeasures.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "pelionpro/core/Time/PnSong.h"

namespace {

constexpr double microsecondsPerMinute = 60e6;
constexpr int clocksPerBeat = 24;

}  // namespace

std::optional<double> TapTempo::tap(uint64_t time)
{
    constexpr uint64_t longestPause = 2'000'000;
    const uint64_t interval = time - m_taps[0];
    if (interval > longestPause)
        m_count = 0;
    // A bounce is not stored, so the next tap is still measured from the last one that counted.
    if (m_count > 0 && double(interval) < microsecondsPerMinute / kPnHighestTempo)
        return {};
    std::shift_right(m_taps.begin(), m_taps.end(), 1);
    m_taps[0] = time;
    m_count = std::min(m_count + 1, m_taps.size());
    if (m_count < 2)
        return {};
    // Taps at 1.0, 1.5 and 2.0 seconds give two intervals in 1,000,000 microseconds, so 120.
    return microsecondsPerMinute * double(m_count - 1) / double(time - m_taps[m_count - 1]);
}

std::optional<double> ClockTempo::clock(uint64_t time)
{
    const auto last = std::exchange(m_last, time);
    if (!last)
        return {};
    const uint64_t interval = time - *last;
    if (m_intervals++ == 0) {
        m_first = *last;
        m_shortest = m_longest = interval;
        m_weightedSum = 0;
    }
    m_shortest = std::min(m_shortest, interval);
    m_longest = std::max(m_longest, interval);
    // The weights run from -11 to 12. The beat's first clock would have -12, but its time is 0.
    m_weightedSum += (m_intervals - clocksPerBeat / 2) * double(time - m_first);
    if (m_intervals < clocksPerBeat)
        return {};
    m_intervals = 0;
    // Fit a line to all clocks of the beat, so that a single late one hardly counts.
    constexpr double sumOfSquares = 1300;  // of the weights
    const double beat = clocksPerBeat * m_weightedSum / sumOfSquares;
    const double mean = beat / clocksPerBeat;
    const bool isSteady = double(m_shortest) > 0.5 * mean && double(m_longest) < 1.5 * mean;
    return isSteady && PnIsTempo(microsecondsPerMinute / beat) ? std::optional(microsecondsPerMinute / beat)
                                                               : std::nullopt;
}

double ClockTempo::meanOfBeat() const { return microsecondsPerMinute / double(*m_last - m_first); }

std::optional<int> LostClocks::clock(uint64_t time, double tempo)
{
    constexpr double late = 5000;
    constexpr int clocksToJudge = 6;
    constexpr double jitter = 0.1;  // in clocks
    const double interval = microsecondsPerMinute / tempo / clocksPerBeat;
    const uint64_t last = std::exchange(m_last, time);
    if (m_clocksSinceGap == 0) {
        if (last == 0 || double(time - last) < interval + late)
            return 0;
        m_lastBeforeGap = last;
        m_fewest = std::numeric_limits<double>::max();
    }
    // At tempo 120 a clock takes 20,833 microseconds. If the first one after a gap comes after
    // 83,333, that is 4 intervals less this clock, so 3 are missing.
    const double missing = double(time - m_lastBeforeGap) / interval - ++m_clocksSinceGap;
    m_fewest = std::min(m_fewest, missing);
    if (m_clocksSinceGap < clocksToJudge)
        return {};
    m_clocksSinceGap = 0;
    // In a slower tempo, more and more are missing. A machine that has paused goes on between two of its former clocks.
    const double lost = std::round(m_fewest);
    return std::max(missing - m_fewest, std::abs(m_fewest - lost)) < jitter ? int(lost) : 0;
}
