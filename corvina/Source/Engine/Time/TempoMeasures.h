// The tempo of what repeats, in beats per minute from 5 to 990. Times are in microseconds. Neither class locks or
// allocates.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

// The mean of the last four intervals between taps.
class TapTempo {
public:
    // None for the first tap, as which one after a pause of more than two seconds counts, and for a switch that
    // bounces.
    std::optional<double> tap(uint64_t time);

private:
    std::array<uint64_t, 5> m_taps {};  // the last one first
    size_t m_count = 0;
};

// The mean over the 24 clocks of each beat.
class ClockTempo {
public:
    // The tempo of the beat that the clock completes. A beat with a pause or a burst in it has none.
    std::optional<double> clock(uint64_t time);

private:
    std::optional<uint64_t> m_last;
    uint64_t m_first = 0;
    uint64_t m_shortest = 0;
    uint64_t m_longest = 0;
    int m_intervals = 0;
};
