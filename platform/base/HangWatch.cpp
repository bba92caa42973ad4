#include "platform/base/HangWatch.h"

#include <dlfcn.h>
#include <gnu/libc-version.h>
#include <link.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cfenv>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <thread>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/ForeignCode.h"
#include "platform/base/Semaphore.h"
#include "platform/base/SystemFile.h"
#include "platform/base/WatchingThread.h"

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kInterval(100);
constexpr milliseconds kTimeout(2000);
constexpr milliseconds kLoaderTimeout(10'000);  // for code that the dynamic loader has called
constexpr int kTries = 50;

// Read by the signal handler: with other models, an access may call the loader and allocate.
[[gnu::tls_model("initial-exec")]] thread_local HangWatch* t_watch = nullptr;
thread_local int t_thread = 0;

int signalToLeave() { return SIGRTMIN + 11; }

struct Activity {
    bool isWaiting = true;     // for a lock, a timer or the like, but not for a processor or a disk
    milliseconds computed {};  // processor time of the thread since its start
};

Activity activityOf(int thread)
{
    std::array<char, 64> path {};
    std::snprintf(path.data(), path.size(), "/proc/self/task/%d/stat", thread);
    std::array<char, 1024> text {};
    readSystemFile(path.data(), std::span(text).first(text.size() - 1));
    const char* name = std::strrchr(text.data(), ')');  // may contain spaces
    char state = 0;
    unsigned long user = 0, system = 0;
    if (!name || std::sscanf(name, ") %c %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %lu %lu", &state, &user, &system) != 3)
        return {};
    static const auto ticks = static_cast<unsigned long>(sysconf(_SC_CLK_TCK));
    return {.isWaiting = state != 'R' && state != 'D', .computed = milliseconds((user + system) * 1000 / ticks)};
}

// Code in memory.
struct Range {
    uintptr_t begin = 0;
    uintptr_t end = 0;

    [[nodiscard]] bool contains(uintptr_t address) const { return address >= begin && address < end; }
};

Range libraryAt(void* address)
{
    dl_find_object found;
    if (_dl_find_object(address, &found) != 0)
        return {};
    return {.begin = uintptr_t(found.dlfo_map_start), .end = uintptr_t(found.dlfo_map_end)};
}

Range s_library;  // the C library
Range s_loader;   // the dynamic loader

// Whether the interrupted thread could hold a lock that all threads need: the allocator's or the loader's. It cannot if
// it was outside of both, or in a blocking system call that the signal has interrupted.
bool mayHoldSharedLock(const ucontext_t& place)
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
    if (s_loader.contains(address))
        return true;
    return s_library.contains(address) && result != -EINTR
        && std::memcmp(reinterpret_cast<const void*>(address), systemCall.data(), systemCall.size()) != 0;
}

// A thread that uses the dynamic loader when it is asked to. It cannot while another one holds a lock of the loader, as
// code does that this has called, such as the initialisation of a library.
class LoaderProbe {
public:
    // Lives as long as the program.
    static LoaderProbe& shared()
    {
        static auto& instance = *new LoaderProbe;
        return instance;
    }

    // Can be called in a signal handler: what the interrupted thread holds stays held meanwhile.
    bool isLoaderFree()
    {
        constexpr int longest = 50;  // milliseconds
        const uint64_t question = ++m_asked;
        m_wake.post();
        for (int i = 0; i < longest && m_answered < question; ++i)
            sleepMicroseconds(1'000);
        return m_answered >= question;
    }

private:
    LoaderProbe()
    {
        std::thread([this] { run(); }).detach();
    }

    void run()
    {
        while (true) {
            m_wake.wait();
            const uint64_t question = m_asked;
            if (void* program = dlopen(nullptr, RTLD_NOW))
                dlclose(program);
            dl_iterate_phdr([](dl_phdr_info*, size_t, void*) { return 1; }, nullptr);  // has a lock of its own
            m_answered = question;
        }
    }

    Semaphore m_wake;
    std::atomic<uint64_t> m_asked = 0;
    std::atomic<uint64_t> m_answered = 0;
};

}  // namespace

class HangWatch::Watcher {
public:
    static WatchingThread<HangWatch>& shared()
    {
        static auto& thread = *start();
        return thread;
    }

private:
    static WatchingThread<HangWatch>* start()
    {
        s_library = libraryAt(reinterpret_cast<void*>(&gnu_get_libc_version));
        s_loader = libraryAt(reinterpret_cast<void*>(_r_debug.r_ldbase));
        LoaderProbe::shared();
        struct sigaction action {};
        action.sa_sigaction = &HangWatch::leave;
        // No SA_NODEFER: a second signal would meet the handler of the first, and not see what that has interrupted.
        action.sa_flags = SA_SIGINFO | SA_RESTART;
        sigaction(signalToLeave(), &action, nullptr);
        return new WatchingThread<HangWatch>(kInterval, look);
    }

    static void look(HangWatch& watch)
    {
        const uint64_t count = watch.m_count;
        if (count % 2 == 0 || std::exchange(watch.m_seen, count) != count) {
            watch.m_lasted = watch.m_computed = {};
            return;
        }
        // On a busy machine, a thread may get no processor for seconds: only what it computes and waits for itself
        // counts. And if the whole machine stalls, this thread stalls, too.
        const Activity activity = activityOf(watch.m_thread);
        const milliseconds computed = activity.computed - std::exchange(watch.m_computed, activity.computed);
        watch.m_lasted += activity.isWaiting ? kInterval : std::min(computed, kInterval);
        if (watch.m_lasted >= kTimeout) {
            watch.m_mayLeaveLoader = watch.m_lasted >= kLoaderTimeout;
            watch.m_ended = count;
            // Retries, as a thread that makes system calls in an endless loop is rarely interrupted where it can be
            // aborted.
            for (int i = 0; i < kTries && watch.m_count == count; ++i) {
                if (!watch.m_isAsking)
                    syscall(SYS_tgkill, getpid(), watch.m_thread.load(), signalToLeave());
                std::this_thread::sleep_for(milliseconds(1));
            }
        }
    }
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
    if (!watch || watch->m_ended != watch->m_count)
        return;
    const int error = errno;
    const auto& context = *static_cast<ucontext_t*>(place);
    watch->m_isAsking = true;
    const bool mayLeave =
        !mayHoldSharedLock(context) && (watch->m_mayLeaveLoader || LoaderProbe::shared().isLoaderFree());
    watch->m_isAsking = false;
    if (mayLeave)
        siglongjmp(watch->m_wayOut, 1);
    errno = error;
}
