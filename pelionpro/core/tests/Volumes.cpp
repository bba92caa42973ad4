/*
 * Checks the conversions between automation volume, decibels and the fader scale of 0 to 233:
 * fixed points and clamped ends, then round trips in which positions must come back exactly and
 * the values must keep rising.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "pelionpro/core/Strips/PnEvent.h"

namespace {

TEST(Volumes, areSquaresInDb)
{
    EXPECT_EQ(PnEvent_AutomationVolumeToDb(kPnVolumeUnity), 0);
    // The level follows the square of the volume: half of unity gives 0.5 * 0.5 = 0.25 of the
    // amplitude, about -12.04 dB.
    EXPECT_NEAR(PnEvent_AutomationVolumeToDb(kPnVolumeUnity / 2), 20 * std::log10(0.25), 1e-5);
    EXPECT_EQ(PnEvent_AutomationVolumeToDb(0), -144);
    EXPECT_EQ(PnEvent_AutomationVolumeToDb(-5), -144);
    EXPECT_EQ(PnEvent_AutomationVolumeToDb(1), -144);
}

TEST(Volumes, faderPositionsComeBackFromDb)
{
    // Starts below the floor of -144 dB, so that position 0 passes the strict comparison too.
    float last = -145;
    for (int32_t position = 0; position < 128; ++position) {
        const int32_t volume = position << 24;
        const float dB = PnEvent_AutomationVolumeToDb(volume);
        EXPECT_GT(dB, last);
        EXPECT_EQ(PnEvent_AutomationDbToVolume(dB), volume) << position;
        last = dB;
    }
}

TEST(Volumes, aLevelBeyondTheFaderGivesItsEnd)
{
    const float infinity = std::numeric_limits<float>::infinity();
    EXPECT_EQ(PnEvent_AutomationDbToVolume(100), kPnVolumeMax);
    EXPECT_EQ(PnEvent_AutomationDbToVolume(infinity), kPnVolumeMax);
    EXPECT_EQ(PnEvent_AutomationDbToVolume(-144), 0);
    EXPECT_EQ(PnEvent_AutomationDbToVolume(-infinity), 0);
    // NaN fails every ordered comparison, so a plain range check would let it through; it must end
    // as silence.
    EXPECT_EQ(PnEvent_AutomationDbToVolume(std::nanf("")), 0);
}

TEST(Volumes, aFaderFindsItsPlaceAgain)
{
    EXPECT_EQ(PnEvent_Volume233ToAutomation(0), 0);
    EXPECT_EQ(PnEvent_Volume233ToAutomation(165), kPnVolumeUnity);
    EXPECT_EQ(PnEvent_Volume233ToAutomation(233), kPnVolumeMax);
    EXPECT_EQ(PnEvent_Volume233ToAutomation(1000), kPnVolumeMax);
    EXPECT_EQ(PnEvent_AutomationToVolume233(-1), 0);
    for (int32_t position = 0; position <= 233; ++position) {
        const int32_t volume = PnEvent_Volume233ToAutomation(position);
        EXPECT_EQ(PnEvent_AutomationToVolume233(volume), position);
        // Positions 233 and 234 both give kPnVolumeMax, so the last pass adds 1 to let equal
        // volumes through.
        EXPECT_LT(volume, PnEvent_Volume233ToAutomation(position + 1) + (position == 233));
    }
}

}  // namespace
