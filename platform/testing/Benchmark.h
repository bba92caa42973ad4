// Figures of speed. They depend on the machine and on what else it does, so an ordinary run only prints them.
// `./check --benchmarks` runs the tests that include this header one at a time, and holds each figure to its budget.
//
//     const auto saving = timeOf([&] { concert.save(); });
//     reportTime("Saving 300 patches", saving, std::chrono::seconds(1));
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

using Milliseconds = std::chrono::duration<double, std::milli>;

Milliseconds timeOf(auto&& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::steady_clock::now() - start;
}

inline void reportTime(const char* what, Milliseconds time, Milliseconds budget)
{
    std::printf("Benchmark: %s: %.3f ms of %g\n", what, time.count(), budget.count());
    if (std::getenv("CORVINA_BENCHMARKS")) {
        EXPECT_LE(time.count(), budget.count()) << what;
    }
}
