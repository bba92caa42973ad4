#include "platform/audio/BlockClock.h"

#include <utility>

#include "platform/base/Clock.h"

namespace {

constexpr int priority = 5;  // that of a client of the audio server
constexpr uint64_t longestDelay = 200'000'000;

}  // namespace

BlockClock::BlockClock(std::function<void()> tick) : m_tick(std::move(tick)) {}

void BlockClock::start(uint64_t nanoseconds)
{
    stop();
    m_thread.emplace("block clock", priority, [this, nanoseconds] { run(nanoseconds); });
}

void BlockClock::stop()
{
    if (!m_thread)
        return;
    m_stop.post();
    m_thread.reset();
}

void BlockClock::run(uint64_t nanoseconds)
{
    uint64_t next = nanosecondsNow();
    while (true) {
        const uint64_t now = nanosecondsNow();
        // A late tick is made up for, but not a machine that slept.
        if (now > next + longestDelay)
            next = now;
        if (next > now ? m_stop.waitFor((next - now) / 1000) : m_stop.tryWait())
            return;
        m_tick();
        next += nanoseconds;
    }
}
