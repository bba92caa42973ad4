/*
 * Runs ticks on a thread of its own, which starts in the constructor and is joined in the
 * destructor. Between ticks it waits for the due time, a hurry or the end, which are signalled by
 * flags under m_lock.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Threads/CalculateThread.h"

#include <algorithm>

#include "corvina/Source/Workspace/Standard/Workspace/Threads/StageThreadPriority.h"

CalculateThread::CalculateThread(std::chrono::nanoseconds period, Work work)
    : m_thread([this, period, work = std::move(work)] { run(period, work); })
{
}

CalculateThread::~CalculateThread()
{
    {
        const std::lock_guard lock(m_lock);
        m_endThreadedCalculate = true;
    }
    m_changed.notify_all();
    m_thread.join();
}

void CalculateThread::hurry()
{
    {
        const std::lock_guard lock(m_lock);
        m_isHurried = true;
    }
    m_changed.notify_all();
}

void CalculateThread::setAtRest(bool isAtRest)
{
    m_isAtRest = isAtRest;
    if (!isAtRest)
        hurry();
}

void CalculateThread::run(std::chrono::nanoseconds period, const Work& work)
{
    using Clock = std::chrono::steady_clock;
    constexpr int periodsAtRest = 6;
    becomeStageThread("stage calculate");
    work.begin();
    for (auto due = Clock::now(); waitForTick(due);) {
        work.tick();
        const auto step = m_isAtRest ? periodsAtRest * period : period;
        // Moves on by whole steps to the first time after now: due at 0 with a step of 10, a tick
        // that ends at 25 is followed by one at 30.
        due += ((Clock::now() - due) / step + 1) * step;
    }
    work.end();
}

bool CalculateThread::waitForTick(Time& due)
{
    std::unique_lock lock(m_lock);
    // The predicate sees the previous m_cameEarly, so a hurry just after an early tick is absorbed
    // by the next regular one.
    m_cameEarly = m_changed.wait_until(
        lock, due, [this] { return m_endThreadedCalculate || (m_isHurried && !m_cameEarly); });
    if (m_cameEarly)
        due = std::min(due, std::chrono::steady_clock::now());
    m_isHurried = false;
    return !m_endThreadedCalculate;
}
