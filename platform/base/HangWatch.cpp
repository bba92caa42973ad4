#include "platform/base/HangWatch.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cfenv>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace {

// The watching thread counts its own looks: on a machine that stands still, both stand still.
constexpr std::chrono::milliseconds kInterval(100);
constexpr int kPatience = 20;

thread_local HangWatch* t_watch = nullptr;
thread_local int t_thread = 0;

int signalToLeave() { return SIGRTMIN + 11; }

}  // namespace

// Lives as long as the program.
class HangWatch::Watcher {
public:
    static Watcher& shared()
    {
        static auto& instance = *new Watcher;
        return instance;
    }

    void add(HangWatch& watch)
    {
        const std::lock_guard lock(m_mutex);
        m_watches.push_back(&watch);
        m_hasWork.notify_one();
    }
    void remove(HangWatch& watch)
    {
        const std::lock_guard lock(m_mutex);
        std::erase(m_watches, &watch);
    }

private:
    Watcher()
    {
        struct sigaction action {};
        action.sa_handler = &HangWatch::leave;
        action.sa_flags = SA_NODEFER | SA_RESTART;  // the handler does not return, so the signal must not stay blocked
        sigaction(signalToLeave(), &action, nullptr);
        std::thread([this] { run(); }).detach();
    }

    void run()
    {
        std::unique_lock lock(m_mutex);
        while (true) {
            m_hasWork.wait(lock, [this] { return !m_watches.empty(); });
            for (HangWatch* watch : m_watches)
                look(*watch);
            lock.unlock();
            std::this_thread::sleep_for(kInterval);
            lock.lock();
        }
    }

    static void look(HangWatch& watch)
    {
        const uint64_t count = watch.m_count;
        if (count % 2 == 0 || std::exchange(watch.m_seen, count) != count) {
            watch.m_looks = 0;
        } else if (++watch.m_looks >= kPatience) {
            watch.m_ended = count;
            syscall(SYS_tgkill, getpid(), watch.m_thread.load(), signalToLeave());
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_hasWork;
    std::vector<HangWatch*> m_watches;
};

HangWatch::HangWatch() { Watcher::shared().add(*this); }
HangWatch::~HangWatch() { Watcher::shared().remove(*this); }

bool HangWatch::call(void (*work)(void*), void* context)
{
    if (t_thread == 0)
        t_thread = int(syscall(SYS_gettid));
    std::fenv_t environment;
    std::fegetenv(&environment);
    if (sigsetjmp(m_wayOut, 0) != 0) {
        std::fesetenv(&environment);
        t_watch = nullptr;
        ++m_count;
        return false;
    }
    m_thread = t_thread;
    ++m_count;
    t_watch = this;
    work(context);
    t_watch = nullptr;
    ++m_count;
    return true;
}

// On the thread that hangs. The call may have ended just now.
void HangWatch::leave(int)
{
    HangWatch* const watch = t_watch;
    if (watch && watch->m_ended == watch->m_count)
        siglongjmp(watch->m_wayOut, 1);
}
