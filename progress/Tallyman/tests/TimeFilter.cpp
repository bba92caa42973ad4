/*
 * Checks how long a progress bar is held back, by feeding the filter made-up progress and adding
 * up the pauses it asks for instead of really waiting.
 */
#include "progress/Tallyman/TimeFilter.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

// When a bar appears that moves on by so much in a second.
std::chrono::milliseconds timeOfShowing(std::optional<double> rate)
{
    TimeFilter filter;
    std::chrono::milliseconds time {};
    const auto fraction = [&] { return rate ? std::optional(*rate * time.count() / 1000) : std::nullopt; };
    while (const auto pause = filter.wait(fraction()))
        time += *pause;
    return time;
}

TEST(TimeFilter, ShowsABarTheSoonerTheLongerItTakes)
{
    EXPECT_EQ(timeOfShowing(std::nullopt), 750ms);
    EXPECT_EQ(timeOfShowing(0), 800ms);
    EXPECT_EQ(timeOfShowing(0.4), 800ms);
    EXPECT_EQ(timeOfShowing(0.6), 1250ms);
    EXPECT_EQ(timeOfShowing(0.79), 2000ms);
}

// The last fraction is lower than the one before, 0.6 after 0.95, and the filter then asks for no
// further pause.
TEST(TimeFilter, ShowsABarThatBeginsAgain)
{
    TimeFilter filter;
    EXPECT_EQ(filter.wait(0), 750ms);
    EXPECT_EQ(filter.wait(0.9), 50ms);
    EXPECT_EQ(filter.wait(0.95), 50ms);
    EXPECT_FALSE(filter.wait(0.6));
}

}  // namespace
