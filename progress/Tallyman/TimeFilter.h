// Decides whether a hidden progress bar should be shown, depending on its expected duration. Call wait() when the bar
// first moves, and then again after each returned delay.
#pragma once

#include <chrono>
#include <optional>

class TimeFilter {
public:
    // Returns the delay until the next call; nullopt: show the bar now. `fraction` is the completed part, from 0 to 1;
    // nullopt: unknown.
    std::optional<std::chrono::milliseconds> wait(std::optional<double> fraction);

private:
    static constexpr std::chrono::milliseconds patience {750};
    static constexpr std::chrono::milliseconds interval {50};
    static constexpr int numSamples = 10;

    int m_numAsked = 0;
    double m_lastFraction = 0;
};
