// Tests wait for conditions, never for times, so that they pass on a busy machine and are quick on an idle one.
//
//     EXPECT_TRUE(eventually([&] { return port.isOnline(); }));
//     EXPECT_TRUE(eventually([&] { return launches == 1; }, [&] { engine.Idle(); }));
//     EXPECT_TRUE(staysTrue([&] { return alerts.isEmpty(); }, 100ms));
//
// In a test program that links Qt, the event loop runs meanwhile.
#pragma once

#include <chrono>
#include <concepts>
#include <thread>

#if defined(QT_CORE_LIB)
#include <QCoreApplication>
#include <QEvent>
#endif

#include "platform/testing/Slowness.h"

// Timeout for conditions that must become true. Only failing tests wait that long. A machine that runs many tests at
// once can keep the stage from drawing for half a minute, as it has the lowest priority.
constexpr std::chrono::seconds patience(slowness == 1 ? 60 : 120);

// Two inline namespaces: a test program with Qt also links fixtures that are compiled without it, and must not mix the
// two versions.
#if defined(QT_CORE_LIB)
inline namespace withEventLoop {

// Processes pending events: repaints, queued calls, due timers, deleteLater().
inline void deliverEvents()
{
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
#else
inline namespace withoutEventLoop {

inline void deliverEvents() {}
#endif

// Like eventually(), but with its own timeout: for attempts that the caller repeats.
bool within(std::chrono::milliseconds limit, auto&& condition, std::invocable auto&& meanwhile)
{
    using namespace std::chrono;
    const auto start = steady_clock::now();
    while (!condition()) {
        const auto waited = steady_clock::now() - start;
        if (waited > limit)
            return false;
        std::this_thread::sleep_for(waited < milliseconds(50) ? milliseconds(1) : milliseconds(10));
        deliverEvents();
        meanwhile();
    }
    return true;
}

bool within(std::chrono::milliseconds limit, auto&& condition)
{
    return within(limit, condition, [] {});
}

// Returns true as soon as the condition is true, false after the timeout. `meanwhile` is called between checks, for
// code that the test must drive itself: an engine's idle call, a ManualMainThread.
[[nodiscard]] bool eventually(auto&& condition, std::invocable auto&& meanwhile)
{
    return within(patience, condition, meanwhile);
}

[[nodiscard]] bool eventually(auto&& condition) { return within(patience, condition); }

// Checks that something does not happen: returns false if the condition is false at any check during `time`. On a busy
// machine it may miss a fault, but never fails by mistake. If possible, wait for a later event instead and check then.
[[nodiscard]] bool staysTrue(auto&& condition, std::chrono::milliseconds time = std::chrono::milliseconds(100))
{
    return !within(time, [&] { return !condition(); });
}

}  // inline namespace
