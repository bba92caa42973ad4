/*
 * Hands calls to the installed dispatcher and builds a repeating timer from single delayed calls,
 * each of which queues its successor. The manual dispatcher sorts calls by due time on a clock of
 * its own, which moves only in run().
 */
#include "platform/base/MainThread.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "platform/base/Log.h"

using std::chrono::microseconds;

namespace {

std::mutex g_mutex;
std::shared_ptr<MainThreadDispatcher> g_dispatcher;

void callOnMainThreadAfter(microseconds delay, std::function<void()> call)
{
    std::shared_ptr<MainThreadDispatcher> dispatcher;
    {
        std::lock_guard lock(g_mutex);
        // The copy keeps the dispatcher alive if another is installed meanwhile, and lets it be
        // called without the lock.
        dispatcher = g_dispatcher;
    }
    if (dispatcher)
        dispatcher->callAfter(delay, std::move(call));
    else
        logText("A call for the main thread was dropped: none is installed.");
}

}  // namespace

void callOnMainThread(std::function<void()> call) { callOnMainThreadAfter(microseconds(0), std::move(call)); }

void installMainThread(std::shared_ptr<MainThreadDispatcher> dispatcher)
{
    std::lock_guard lock(g_mutex);
    // The old dispatcher ends up in the parameter, which is released after the lock, so its
    // destructor may use these functions.
    g_dispatcher.swap(dispatcher);
}

// Kept alive by pending calls; its pointer to the timer is reset when that stops.
struct MainThreadTimer::Run : std::enable_shared_from_this<Run> {
    explicit Run(microseconds time, std::function<void()> call) : interval(time), fire(std::move(call)) {}

    void callNext()
    {
        callOnMainThreadAfter(interval, [self = shared_from_this()] {
            if (self->stopped)
                return;
            // Queued before `fire`, which may stop the timer: the queued call then sees `stopped`
            // and ends the chain.
            self->callNext();
            self->fire();
        });
    }

    const microseconds interval;
    const std::function<void()> fire;
    bool stopped = false;
};

MainThreadTimer::MainThreadTimer(microseconds interval, std::function<void()> fire)
    : m_interval(interval), m_fire(std::move(fire))
{
}

MainThreadTimer::~MainThreadTimer() { stop(); }

void MainThreadTimer::start()
{
    if (m_run)
        return;
    m_run = std::make_shared<Run>(m_interval, m_fire);
    m_run->callNext();
}

void MainThreadTimer::stop()
{
    // The pending call cannot be withdrawn and shares the run, so it has to find this flag.
    if (m_run)
        m_run->stopped = true;
    m_run.reset();
}

class ManualMainThread::Calls : public MainThreadDispatcher {
public:
    void callAfter(microseconds delay, std::function<void()> call) override
    {
        std::lock_guard lock(m_mutex);
        // Calls with equal times keep the order in which they were added.
        m_waiting.emplace(m_now + delay, std::move(call));
    }

    void run(microseconds time)
    {
        std::unique_lock lock(m_mutex);
        const auto end = m_now + time;
        while (!m_waiting.empty() && m_waiting.begin()->first <= end) {
            auto next = m_waiting.extract(m_waiting.begin());
            // The clock stands at the call's due time while it runs, so a 30 ms timer started at 0
            // fires at 30, 60 and 90 in run(100 ms).
            m_now = std::max(m_now, next.key());
            // Calls may queue others, which needs the mutex; those due by `end` still run in this
            // loop.
            lock.unlock();
            next.mapped()();
            lock.lock();
        }
        m_now = end;
    }

private:
    std::mutex m_mutex;
    microseconds m_now {0};
    std::multimap<microseconds, std::function<void()>> m_waiting;
};

ManualMainThread::ManualMainThread() : m_calls(std::make_shared<Calls>()) { installMainThread(m_calls); }

ManualMainThread::~ManualMainThread() { installMainThread(nullptr); }

void ManualMainThread::run(microseconds time) { m_calls->run(time); }
