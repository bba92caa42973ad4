/*
 * Keeps the time of the last use and the state of rest in two atomic variables for the whole
 * program, so that any thread can read them. Only a change of the rest is announced.
 */
#include "corvina/Source/Engine/Activity.h"

#include <atomic>

#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

std::atomic<uint64_t> g_last = 0;  // microseconds
std::atomic<bool> g_isAtRest = false;

}  // namespace

void activity::note() { g_last.store(microsecondsNow(), std::memory_order_relaxed); }

bool activity::isRecent()
{
    constexpr uint64_t recent = 5'000'000;
    return microsecondsNow() < g_last.load(std::memory_order_relaxed) + recent;
}

void activity::setAtRest(bool isAtRest)
{
    // The exchange gives the former state, so a second call with the same value posts nothing.
    if (g_isAtRest.exchange(isAtRest) != isAtRest)
        NotificationCenter::defaultCenter().post(restNotification, nullptr, {.begins = isAtRest});
}

void activity::endRest()
{
    // The test saves a call to the main thread when there is no rest to end.
    if (g_isAtRest)
        callOnMainThread([] { setAtRest(false); });
}
