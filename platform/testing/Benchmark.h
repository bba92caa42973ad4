// Benchmark results. They depend on the machine and its load, so ordinary test runs only print them. `./check
// --benchmarks` runs the tests that report results one at a time, compares each result with its budget, and lists them
// all in docs/benchmarks.md (tools/benchmark-page).
//
//     const auto saving = timeOf([&] { concert.save(); });
//     reportTime("Saving 300 patches", saving, std::chrono::seconds(1));
#pragma once

#include <gtest/gtest.h>
#include <malloc.h>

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

// Memory that is allocated and not yet freed. Unlike resident memory, it does not depend on the system's memory
// pressure.
inline double megabytesAllocated()
{
    const auto heap = mallinfo2();
    return double(heap.uordblks + heap.hblkhd) / 1e6;
}

inline void reportFigure(const char* what, double figure, const char* unit, double budget)
{
    std::printf("Benchmark: %s: %.3f %s of %g\n", what, figure, unit, budget);
    if (std::getenv("CORVINA_BENCHMARKS")) {
        EXPECT_LE(figure, budget) << what;
    }
}

inline void reportTime(const char* what, Milliseconds time, Milliseconds budget)
{
    reportFigure(what, time.count(), "ms", budget.count());
}
