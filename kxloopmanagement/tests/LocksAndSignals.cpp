/*
 * Tests a mutex that can be locked once it carries a certain value, and the handling of signals.
 * Threads hand the mutex on by unlocking it with the value the next one waits for.
 */
#include <atomic>
#include <csignal>
#include <gtest/gtest.h>
#include <thread>

#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/Offered/CConditionalMutex.h"
#include "kxloopmanagement/ztcore/Offered/CSignal.h"

using namespace ztcore;

// Were only one of those that wait woken, it could be the wrong one, and the other would sleep on.
TEST(ConditionalMutexes, WakeWhoWaitsForTheirValue)
{
    CConditionalMutex mutex(0);
    std::atomic<int> sum = 0;
    std::vector<std::thread> threads;
    for (int value = 1; value <= 20; ++value)
        threads.emplace_back([&, value] {
            mutex.lockWhen(value);
            sum += mutex.getConditionValue();
            mutex.unlockWith(value + 1);
        });
    // Starts the chain: value 1 lets the first thread in, which leaves 2 for the second, and so
    // on. The sum is 20 * 21 / 2 = 210 if each saw its own value.
    mutex.lock();
    mutex.unlockWith(1);
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(sum, 210);
}

TEST(ConditionalMutexes, GiveUpInTimeAndRefuseMisuse)
{
    CConditionalMutex mutex(3);
    EXPECT_FALSE(mutex.lockWhen(5, 0.01));
    // The lock was not obtained above, so neither unlocking nor asking for the value is allowed.
    EXPECT_THROW(mutex.unlock(), CException);
    EXPECT_THROW(mutex.getConditionValue(), CException);
    // So long a time fits no clock, and the deadline must not overflow into the past.
    EXPECT_TRUE(mutex.lockWhen(3, 1e300));
    // The value fits, but the mutex is already held.
    EXPECT_FALSE(mutex.lockWhen(3, 0));
    mutex.unlockWith(5);
    EXPECT_TRUE(mutex.lockWhen(5, 0));
    mutex.unlock();
}

TEST(Signals, AreIgnoredOrEndTheProcess)
{
    // The system lets no process ignore SIGKILL.
    EXPECT_THROW(CSignal::ignoreSignal(SIGKILL), CException);
    const auto ignoreThenCrash = [] {
        CSignal::ignoreSignal(SIGTERM);
        std::raise(SIGTERM);
        CSignal::exitOnFatalSignals();
        std::raise(SIGSEGV);
    };
    // Runs in a child process. Exit code 255 shows that SIGTERM did no harm and that SIGSEGV led
    // to an orderly exit, not to death by the signal.
    EXPECT_EXIT(ignoreThenCrash(), testing::ExitedWithCode(255), "");
}
