// Measures the tempo of repeated events, in beats per minute from 5 to 990. Times are in microseconds. Both classes are
// real-time safe.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

// The mean of the last four intervals between taps.
class TapTempo {
public:
    // Returns nullopt for the first tap, for a tap after a pause of more than two seconds, and when a switch bounces.
    std::optional<double> tap(uint64_t time);

private:
    std::array<uint64_t, 5> m_taps {};  // the last one first
    size_t m_count = 0;
};

// The tempo of each beat of 24 clocks.
class ClockTempo {
public:
    // Returns the tempo of the beat that this clock completes; nullopt if the beat contains a pause or a burst.
    std::optional<double> clock(uint64_t time);
    // The same, measured from its first to its last clock; only valid then. A late clock changes it more, but not the
    // mean of many beats.
    double meanOfBeat() const;

private:
    std::optional<uint64_t> m_last;
    uint64_t m_first = 0;
    uint64_t m_shortest = 0;
    uint64_t m_longest = 0;
    int m_intervals = 0;
    double m_weightedSum = 0;  // of the times since the first clock
};

// Clocks that were lost, as by a loose cable, and not only late.
class LostClocks {
public:
    // Returns how many were lost before this clock. After a gap, returns nullopt until the next clocks have shown that.
    std::optional<int> clock(uint64_t time, double tempo);

private:
    uint64_t m_last = 0;
    uint64_t m_lastBeforeGap = 0;
    int m_clocksSinceGap = 0;  // 0: there is none
    double m_fewest = 0;       // that can have been lost
};
