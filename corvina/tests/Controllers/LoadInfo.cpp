/*
 * Feeds made-up measurements into the shared WsLoadInfo and checks the loads it derives from them.
 * Both tests use the one shared instance, which the second releases when it is done.
 */
#include "corvina/Source/Controllers/WsLoadInfo.h"

#include <gtest/gtest.h>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "platform/base/Machine.h"

namespace {

constexpr uint64_t operator""_GiB(unsigned long long size) { return size << 30; }

TEST(LoadInfo, countsWhatTheMachineReallyHas)
{
    auto& info = WsLoadInfo::sharedInstance();
    int told = 0;
    const auto observation =
        NotificationCenter::defaultCenter().addObserver(WsLoadInfo::measuredNotification, [&](const auto&) { ++told; });

    // Of 64 GiB, 48 are free, so 16/64 = 0.25 is in use and 8/64 = 0.125 is the program's;
    // availableMemory() counts in MiB.
    info.take({.highestProcessorLoad = 80, .memory = 64_GiB, .freeMemory = 48_GiB, .usedByProgram = 8_GiB});
    EXPECT_EQ(info.cpuLoad(), 80);
    EXPECT_EQ(info.availableMemory(), 48 * 1024);
    EXPECT_FLOAT_EQ(info.memoryLoadCorvina(), 0.125);
    EXPECT_FLOAT_EQ(info.memoryLoad(), 0.25);
    EXPECT_EQ(told, 1);

    // More memory is free than exists, so the plain difference would be negative; the program's
    // own 1/4 takes its place.
    info.take({.highestProcessorLoad = 130, .memory = 4_GiB, .freeMemory = 5_GiB, .usedByProgram = 1_GiB});
    EXPECT_EQ(info.cpuLoad(), 100);
    EXPECT_FLOAT_EQ(info.memoryLoad(), 0.25) << "no less than the program's own";
    info.take({});
    EXPECT_EQ(info.memoryLoad(), 0) << "of a machine that tells nothing";

    EXPECT_GT(availableMemory(), residentMemory());
    EXPECT_GT(residentMemory(), 1'000'000);
}

TEST(LoadInfo, saysNothingOfTheProcessorRightAfterAConcertWasRead)
{
    auto& info = WsLoadInfo::sharedInstance();
    NotificationCenter::defaultCenter().post(WsDocument::didLoadNotification);
    info.take({.highestProcessorLoad = 50, .memory = 1_GiB, .freeMemory = 0, .usedByProgram = 0});
    EXPECT_TRUE(info.documentIsLoading());
    EXPECT_EQ(info.cpuLoad(), 0);
    WsLoadInfo::releaseSharedInstance();
}

}  // namespace
