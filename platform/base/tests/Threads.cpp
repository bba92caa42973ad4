#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <limits>
#include <thread>

#include "platform/base/Clock.h"
#include "platform/base/HangWatch.h"
#include "platform/base/RealTimeThread.h"
#include "platform/base/Sanitizers.h"
#include "platform/base/Semaphore.h"
#include "platform/testing/Eventually.h"

namespace {

// Half the smallest ordinary number: 0 where denormals are off.
float halfOfSmallest()
{
    volatile float smallest = std::numeric_limits<float>::min();
    return smallest / 2;
}

TEST(RealTimeThread, ComputesWithoutDenormalsAndLeavesOtherThreadsAlone)
{
    std::atomic<float> there = -1;
    {
        RealTimeThread thread("a name that is longer than fifteen letters", 5, [&] { there = halfOfSmallest(); });
    }
    EXPECT_EQ(there, 0.0f);
    EXPECT_GT(halfOfSmallest(), 0.0f);
    {
        const DenormalsOff denormalsOff;
        EXPECT_EQ(halfOfSmallest(), 0.0f);
    }
    EXPECT_GT(halfOfSmallest(), 0.0f);
}

#if !CORVINA_THREAD_SANITIZER  // which holds signals back
TEST(HangWatch, endsWhatNeverReturnsAndTheThreadGoesOn)
{
    HangWatch sleeping, calculating, waiting, quick;
    std::atomic<int> numEnded = 0;
    std::atomic<bool> isBusy = true;
    Semaphore never;
    const auto end = [&](HangWatch& watch, auto hang) {
        return std::thread([&, hang] {
            const DenormalsOff denormalsOff;
            numEnded += !watch.call(hang);
            EXPECT_EQ(halfOfSmallest(), 0.0f);
            int done = 0;
            EXPECT_TRUE(quick.call([&] { ++done; }));
            EXPECT_EQ(done, 1);
        });
    };
    end(sleeping, [] {
        while (true)
            sleepMicroseconds(1'000'000);
    }).join();
    end(calculating, [&] {
        while (isBusy) {
        }
    }).join();
    end(waiting, [&] { never.wait(); }).join();
    EXPECT_EQ(numEnded, 3);
}
#endif

#if !CORVINA_THREAD_SANITIZER && !CORVINA_ADDRESS_SANITIZER  // which have a memory of their own
TEST(HangWatch, leavesTheMemoryToOthers)
{
    // Should one of the threads fail, it stays behind.
    static std::array<HangWatch, 8> watches;
    static std::atomic<int> numFree = 0;
    const auto useMemory = [] {
        void* volatile memory = std::malloc(10'000);
        std::free(memory);
    };
    for (HangWatch& watch : watches) {
        std::thread([&watch, useMemory] {
            const bool hasEnded = watch.call([&] {
                while (true) {
                    useMemory();
                    for (volatile int i = 0; i < 50; i = i + 1) {}
                }
            });
            useMemory();
            numFree += !hasEnded;
        }).detach();
    }
    EXPECT_TRUE(eventually([] { return numFree == std::ssize(watches); })) << numFree;
}
#endif

TEST(RealTimeThread, RunsWhenThePriorityIsRefused)
{
    EXPECT_FALSE(becomeRealTime(1000));
    bool ran = false;
    {
        RealTimeThread thread("playing", 1000, [&] { ran = true; });
    }
    EXPECT_TRUE(ran);
}

// The number that is handed over is no atomic: the semaphore alone has to order the accesses.
TEST(Semaphore, HandsOverInEitherDirection)
{
    Semaphore asked;
    Semaphore answered;
    int number = 0;
    constexpr int rounds = 10'000;
    std::thread other([&] {
        for (int i = 0; i < rounds; ++i) {
            while (!asked.waitFor(1'000)) {
            }
            ++number;
            answered.post();
        }
    });
    for (int i = 0; i < rounds; ++i) {
        ASSERT_EQ(number, i);
        asked.post();
        answered.wait();
    }
    other.join();
}

TEST(Semaphore, WaitsNoLongerThanAsked)
{
    Semaphore semaphore(1);
    EXPECT_TRUE(semaphore.tryWait());
    EXPECT_FALSE(semaphore.tryWait());
    const auto start = microsecondsNow();
    EXPECT_FALSE(semaphore.waitFor(20'000));
    EXPECT_GE(microsecondsNow() - start, 20'000U);
}

TEST(Clock, CountsSixtyTicksASecond)
{
    const auto ticks = ticksNow();
    const auto start = microsecondsNow();
    sleepTicks(6);
    EXPECT_GE(microsecondsNow() - start, 100'000U);
    EXPECT_GE(ticksNow() - ticks, 6U);
}

}  // namespace
