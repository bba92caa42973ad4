#include "corvina/Source/Workspace/Standard/Workspace/Threads/CalculateThread.h"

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
    m_end.notify_all();
    m_thread.join();
}

void CalculateThread::run(std::chrono::nanoseconds period, const Work& work)
{
    using Clock = std::chrono::steady_clock;
    becomeStageThread("stage calculate");
    work.begin();
    for (auto due = Clock::now(); sleepUntil(due); due += ((Clock::now() - due) / period + 1) * period)
        work.tick();
    work.end();
}

bool CalculateThread::sleepUntil(std::chrono::steady_clock::time_point time)
{
    std::unique_lock lock(m_lock);
    return !m_end.wait_until(lock, time, [this] { return m_endThreadedCalculate; });
}
