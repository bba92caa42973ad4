#include "corvina/Source/Engine/Activity.h"

#include <atomic>

#include "platform/base/Clock.h"

namespace {

std::atomic<uint64_t> g_last = 0;  // microseconds

}  // namespace

void activity::note() { g_last.store(microsecondsNow(), std::memory_order_relaxed); }

bool activity::isRecent()
{
    constexpr uint64_t recent = 5'000'000;
    return microsecondsNow() < g_last.load(std::memory_order_relaxed) + recent;
}
