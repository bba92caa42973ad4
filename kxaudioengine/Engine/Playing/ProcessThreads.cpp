/*
 * Gives process levels their own real-time threads and keeps them in step with the scheduled
 * positions. TriggerProcessThread wakes a worker, which processes blocks until ProcessToDo finds
 * nothing left. SyncMPThreads withdraws the scheduled work, waits for the workers to become idle,
 * and replaces all of them if one does not. The replaced workers are kept until their threads have
 * ended, which collect() checks.
 */
#include "kxaudioengine/Engine/Playing/ProcessThreads.h"

#include <pthread.h>
#include <sched.h>

#include <algorithm>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/base/Machine.h"
#include "platform/base/RealTimeThread.h"
#include "platform/base/Semaphore.h"
#include "platform/base/Settings.h"

namespace {

constexpr int kMaxProcessors = 8;
constexpr uint32_t kTimeout = 60;  // ticks

// The setting ranges from 36 to 63. The audio server's threads must have a higher priority.
int threadPriority()
{
    // Integer division maps the setting to priorities 1 to 4: 36 gives 1, the default 53 gives 1 +
    // 17 / 9 = 2, and 63 gives 4.
    const int setting = std::clamp(settings::value("MD_ProcessThreadPriority").toInt(53), 36, 63);
    return 1 + (setting - 36) / 9;
}

// Logs the scheduling that the system has granted to the calling thread.
void logThreadInfo(eProcessLevel level)
{
    int policy = 0;
    sched_param granted {};
    timespec quantum {};
    pthread_getschedparam(pthread_self(), &policy, &granted);
    sched_rr_get_interval(0, &quantum);
    const auto milliseconds = int(quantum.tv_sec * 1000 + quantum.tv_nsec / 1'000'000);
    logMessage("Thread info: processLevel=%d, max_priority=%d, base_priority=%d, quantum=%d", level,
        sched_get_priority_max(policy), granted.sched_priority, milliseconds);
}

int processorsToUse()
{
    const Processors machine = processors();
    // Counts cores, not hardware threads, except with four cores and eight threads. Those count as
    // 8, so that every level below the device level gets a thread.
    return machine.cores == 4 && machine.threads == 8 ? 8 : machine.cores;
}

// Two processors give threads to levels 0, 1 and 6, four also to level 2, and five or more to the
// rest.
bool levelGetsThread(int level, int numProcessors)
{
    switch (level) {
    case 0:
    case 6: return true;
    case 1: return numProcessors > 1;
    case 2: return numProcessors > 3;
    default: return numProcessors > 4;
    }
}

}  // namespace

class ProcessThreads::Worker {
public:
    Worker(ProcessThreads& owner, eProcessLevel level)
        : m_owner(owner), m_level(level), m_reader(owner.m_parts.plan),
          m_thread("Engine level " + std::to_string(level), threadPriority(), [this] { run(); })
    {
    }
    ~Worker() { stop(); }

    void wake()
    {
        // Set before the post, so that isPending() is true from the request until the thread takes
        // it up.
        m_pending = true;
        m_wake.post();
    }
    void stop()
    {
        // Cleared before the post, so that a waiting thread wakes and finds that it has to end.
        m_running = false;
        m_wake.post();
    }
    bool isPending() const { return m_pending || m_busy; }
    bool hasEnded() const { return m_ended; }

private:
    void run()
    {
        if (settings::value("MD_DebugThreadInfo").toBool())
            logThreadInfo(m_level);
        while (m_running) {
            m_wake.wait();
            // Set before m_pending is cleared. In the other order, isPending() could find both
            // false just before the work starts.
            m_busy = true;
            m_pending = false;
            // A stop takes effect between blocks, not within one. A wake during this loop leaves
            // its post in the semaphore, so another round follows.
            while (m_running && m_owner.ProcessToDo(m_level) > 0) {
                auto& load = gProcessLoad[size_t(m_level)];
                load.open(m_level);
                m_owner.m_process(m_level, m_reader);
                load.close(m_level);
            }
            m_busy = false;
        }
        m_ended = true;
    }

    ProcessThreads& m_owner;
    const eProcessLevel m_level;
    PlanReader m_reader;
    Semaphore m_wake;
    std::atomic<bool> m_running = true;
    std::atomic<bool> m_pending = false;
    std::atomic<bool> m_busy = false;
    std::atomic<bool> m_ended = false;
    RealTimeThread m_thread;  // declared last, as it uses all other members
};

ProcessThreads::ProcessThreads(EngineParts& parts, Process process) : m_parts(parts), m_process(std::move(process)) {}

ProcessThreads::~ProcessThreads() { ExitMPThreads(); }

void ProcessThreads::InitMPThreads()
{
    int count = processorsToUse();
    if (CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine))
        count = 1;
    // The display value has a higher bound than the number used: 12 processors show as 12, but
    // count as 8. A single one is stored as 0 in gCPU2InUse.
    gCPU2InUseDisplay = std::min(count, 32);
    count = std::min(count, kMaxProcessors);
    gCPU2InUse = count > 1 ? count : 0;

    for (int level = 0; level < kDeviceLevel; ++level) {
        if (levelGetsThread(level, count))
            m_workers[size_t(level)] = std::make_unique<Worker>(*this, eProcessLevel(level));
    }
}

void ProcessThreads::ExitMPThreads()
{
    // All workers are told to stop before the first is destroyed, so they can finish at the same
    // time.
    for (auto& worker : m_workers) {
        if (worker)
            worker->stop();
    }
    for (auto& worker : m_workers)
        worker.reset();
    m_replaced.clear();
}

void ProcessThreads::SyncMPThreads()
{
    auto& state = m_parts.state;
    for (int level = 0; level < kNumLevels; ++level) {
        // With a scheduled position of 0, ProcessToDo is not positive for any level position from
        // 0 up, so the workers' loops end.
        state.levelScheduled[size_t(level)] = 0;
        // Leaves room for one block below the largest integer, so that adding the block size does
        // not overflow.
        state.levelTrigger[size_t(level)] = INT32_MAX - m_parts.sizes.levelBlock[size_t(level)];
    }
    const uint32_t begin = ticksNow();
    // The unsigned difference stays right even if the tick counter wraps around.
    while (PendingMPThreads() && ticksNow() - begin < kTimeout)
        sleepMicroseconds(500);

    if (PendingMPThreads()) {
        // Comes before the workers are replaced, while the plug-ins that hold them up are still
        // marked as in use.
        for (int level = 0; level < kNumLevels; ++level)
            CheckPlugMPProblem(eProcessLevel(level));
        for (auto& worker : m_workers) {
            if (!worker)
                continue;
            worker->stop();
            // Kept rather than destroyed, as the thread may still be inside a plug-in and needs
            // the worker's members when it returns.
            m_replaced.push_back(std::move(worker));
        }
        InitMPThreads();
    }

    for (auto& profile : gProcessLoad)
        profile.clearStatistics();
    gDiskLoad.clearStatistics();
}

void ProcessThreads::collect()
{
    std::erase_if(m_replaced, [](const auto& worker) { return worker->hasEnded(); });
}

bool ProcessThreads::TriggerProcessThread(eProcessLevel level)
{
    auto& worker = m_workers[size_t(level)];
    if (worker)
        worker->wake();
    return worker != nullptr;
}

Long ProcessThreads::ProcessToDo(eProcessLevel level) const
{
    // With 2048 scheduled and a position of 1024, 1024 frames are left: two more blocks of 512.
    return m_parts.state.levelScheduled[size_t(level)] - m_parts.state.levelPos[size_t(level)];
}

bool ProcessThreads::PendingMPThreads() const
{
    return std::any_of(m_workers.begin(), m_workers.end(), [](const auto& w) { return w && w->isPending(); });
}

int ProcessThreads::CheckPlugMPProblem(eProcessLevel level) const
{
    int count = 0;
    for (const auto* stream : m_parts.plan.get().levels[size_t(level)]) {
        for (const auto& node : stream->chain) {
            // A plug-in that is still in use after the timeout is taken to be the one that blocks
            // the thread.
            if (!node.plug->IsInUse())
                continue;
            char name[64] = {};
            node.plug->PlugName(sizeof name, name);
            logMessage("A plug-in seems to cause problems running in Multi Processor (Multi Threading) mode. (\"%s\")",
                name);
            CMDPelionInterface::MDalert(kMsgPlugInHangs, std::string(name));
            ++count;
        }
    }
    return count;
}
