/*
 * Measures runs of WsNanoTimer with a clock that advances by 20 at each reading and otherwise
 * moves only when a test changes g_now, so the expected durations are exact and hold only if the
 * timer takes the cost of reading off.
 */
#include <gtest/gtest.h>

#include "corvina/Offered/UI/WsNanoTimer.h"

namespace {

uint64_t g_now = 0;
constexpr uint64_t costOfReading = 20;
uint64_t clockOfTest() { return g_now += costOfReading; }

std::string describeRun(uint64_t length)
{
    WsNanoTimer timer(clockOfTest);
    timer.start();
    g_now += length;
    timer.stop();
    return timer.description();
}

TEST(WsNanoTimer, DescribesTheRunWithoutItsOwnCostInTheUnitThatFits)
{
    EXPECT_EQ(describeRun(400), "400ns");
    EXPECT_EQ(describeRun(499), "499ns");
    EXPECT_EQ(describeRun(760), "0.8us");
    EXPECT_EQ(describeRun(2'500'000), "2.5ms");
    EXPECT_EQ(describeRun(1'200'000'000), "1.2s");
}

TEST(WsNanoTimer, AveragesRunsAndIgnoresCallsOutOfTurn)
{
    WsNanoTimer timer(clockOfTest);
    EXPECT_EQ(timer.nanoseconds(), -1);
    EXPECT_EQ(timer.description().back(), 's');
    timer.stop();
    EXPECT_EQ(timer.nanoseconds(), -1);

    for (const uint64_t length : {100, 300}) {
        timer.start();
        g_now += length;
        timer.setLoopcounter(77);
        timer.start();
        timer.stop();
        timer.stop();
    }
    EXPECT_EQ(timer.nanoseconds(), 200);
    // The two runs add up to 400, which is now divided by 4 instead of 2. The 77 set during a run
    // must have had no effect.
    timer.setLoopcounter(4);
    EXPECT_EQ(timer.nanoseconds(), 100);
    timer.reset();
    EXPECT_EQ(timer.nanoseconds(), -1);
}

TEST(WsNanoTimer, CountsARunThatIsShorterThanItsOwnCostAsNothing)
{
    WsNanoTimer timer(clockOfTest);
    timer.start();
    // The readings are now 20 - 5 = 15 apart, less than the cost of 20, so a plain unsigned
    // subtraction would wrap.
    g_now -= 5;
    timer.stop();
    EXPECT_EQ(timer.nanoseconds(), 0);
}

}  // namespace
