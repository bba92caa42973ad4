#include "platform/base/HangWatch.h"

#include <dlfcn.h>
#include <gnu/libc-version.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cfenv>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/ForeignCode.h"

namespace {

// The timeout is a number of checks, not a time: if the whole machine stalls, the watching thread stalls too, and
// nothing is taken for a hang.
constexpr std::chrono::milliseconds kInterval(100);
constexpr int kTimeout = 20;
constexpr int kTries = 50;

thread_local HangWatch* t_watch = nullptr;
thread_local int t_thread = 0;

int signalToLeave() { return SIGRTMIN + 11; }

dl_find_object s_library;  // the C library, where it lies in memory

// Whether the interrupted thread could hold the allocator's lock. It cannot if it was outside the C library, or in a
// blocking system call that the signal has interrupted.
bool mayHoldMemory(const ucontext_t& place)
{
    const auto& registers = place.uc_mcontext;
#if defined(__x86_64__)
    constexpr std::array<uint8_t, 2> systemCall {0x0F, 0x05};
    const auto address = uintptr_t(registers.gregs[REG_RIP]);
    const auto result = int64_t(registers.gregs[REG_RAX]);
#elif defined(__aarch64__)
    constexpr std::array<uint8_t, 4> systemCall {0x01, 0x00, 0x00, 0xD4};
    const auto address = uintptr_t(registers.pc);
    const auto result = int64_t(registers.regs[0]);
#else
#error "Say here where a signal has met the thread."
#endif
    const bool isInLibrary =
        address >= uintptr_t(s_library.dlfo_map_start) && address < uintptr_t(s_library.dlfo_map_end);
    return isInLibrary && result != -EINTR
        && std::memcmp(reinterpret_cast<const void*>(address), systemCall.data(), systemCall.size()) != 0;
}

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
        _dl_find_object(reinterpret_cast<void*>(&gnu_get_libc_version), &s_library);
        struct sigaction action {};
        action.sa_sigaction = &HangWatch::leave;
        // No SA_NODEFER: a second signal would meet the handler of the first, and not see what that has interrupted.
        action.sa_flags = SA_SIGINFO | SA_RESTART;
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
        } else if (++watch.m_looks >= kTimeout) {
            watch.m_ended = count;
            // Retries, as a thread that makes system calls in an endless loop is rarely interrupted where it can be
            // aborted.
            for (int i = 0; i < kTries && watch.m_count == count; ++i) {
                syscall(SYS_tgkill, getpid(), watch.m_thread.load(), signalToLeave());
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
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
        sigset_t left;  // its handler has not returned
        sigemptyset(&left);
        sigaddset(&left, signalToLeave());
        pthread_sigmask(SIG_UNBLOCK, &left, nullptr);
        return false;
    }
    m_thread = t_thread;
    ++m_count;
    t_watch = this;
    const bool hasReturned = returnsNormally([=] { work(context); });
    t_watch = nullptr;
    ++m_count;
    if (!hasReturned)
        std::fesetenv(&environment);
    return hasReturned;
}

// Signal handler on the hanging thread. The call may have ended just now. If the thread cannot be aborted here, the
// next signal tries again.
void HangWatch::leave(int, siginfo_t*, void* place)
{
    HangWatch* const watch = t_watch;
    if (watch && watch->m_ended == watch->m_count && !mayHoldMemory(*static_cast<ucontext_t*>(place)))
        siglongjmp(watch->m_wayOut, 1);
}
