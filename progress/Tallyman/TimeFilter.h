// Decides whether a progress bar that is not shown yet is worth showing. It is asked when the bar first moves, and then
// after each time that it has named.
#pragma once

#include <chrono>
#include <optional>

class TimeFilter {
public:
    // When to ask next; none when the bar is to be shown now. `fraction` is the part that is done, from 0 to 1; none
    // when nobody can say.
    std::optional<std::chrono::milliseconds> wait(std::optional<double> fraction);

private:
    static constexpr std::chrono::milliseconds patience {750};
    static constexpr std::chrono::milliseconds interval {50};
    static constexpr int numSamples = 10;

    int m_numAsked = 0;
    double m_lastFraction = 0;
};
