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

// How long a test waits for what must happen. Only a test that fails waits it out. The stage gives way to all else, so
// a machine with many tests at once can keep it from drawing for half a minute.
constexpr std::chrono::seconds patience(slowness == 1 ? 60 : 120);

// Two namespaces, as a program with Qt also links fixtures that are compiled without it.
#if defined(QT_CORE_LIB)
inline namespace withEventLoop {

// Delivers the events that wait: repaints, queued calls, timers that are due, deleteLater().
inline void deliverEvents()
{
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
#else
inline namespace withoutEventLoop {

inline void deliverEvents() {}
#endif

// Like eventually(), with a limit of its own: for an attempt that is repeated when nothing comes of it.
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

// Returns true as soon as the condition is true, and false when patience runs out. `meanwhile` is called between two
// looks, for what only goes on when the test drives it: an engine's idle call, a ManualMainThread.
[[nodiscard]] bool eventually(auto&& condition, std::invocable auto&& meanwhile)
{
    return within(patience, condition, meanwhile);
}

[[nodiscard]] bool eventually(auto&& condition) { return within(patience, condition); }

// For what must not happen: returns false if the condition is false at any look during that time. A busy machine can
// hide a fault from it, but cannot make it fail. Where possible, wait for a later event instead and look then.
[[nodiscard]] bool staysTrue(auto&& condition, std::chrono::milliseconds time = std::chrono::milliseconds(100))
{
    return !within(time, [&] { return !condition(); });
}

}  // inline namespace
