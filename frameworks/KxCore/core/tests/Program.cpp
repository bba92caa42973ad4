// What the program knows of its machine, and what it tells when it fails.
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

#include "frameworks/KxCore/core/JxHardwareUtilities.h"
#include "frameworks/KxCore/core/KxBacktracingException.h"

namespace {

TEST(JxHardwareUtilities, CountsProcessorsAndMemory)
{
    EXPECT_GE(JxHardwareUtilities::cpuCount(), 1);
    EXPECT_GT(JxHardwareUtilities::memorySize(), uint64_t(1) << 28);
}

TEST(KxBacktracingExceptionDeathTest, TellsWhatWasThrownAndTheCallsThatLedToIt)
{
    // The child process runs the test program anew instead of going on from a fork, which matters
    // as it starts a thread.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto fail = [] {
        // Runs in the child, so the test process keeps its own handler.
        KxBacktracingException::install();
        std::thread([] { throw std::runtime_error("no such patch"); }).join();
    };
    // Asks for at least three lines of calls.
    EXPECT_DEATH(fail(), "Uncaught exception std::runtime_error: no such patch\n(    .*\\+0x.*\n){3}");
}

}  // namespace
