#include "platform/base/HangWatch.h"

#include <dlfcn.h>
#include <fcntl.h>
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
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/ForeignCode.h"

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kInterval(100);
constexpr milliseconds kTimeout(2000);
constexpr milliseconds kLoaderTimeout(10'000);  // for code that the dynamic loader seems to have called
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
    const int file = open(path.data(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return {};
    std::array<char, 1024> text {};
    const ssize_t size = read(file, text.data(), text.size() - 1);
    close(file);
    const char* name = size > 0 ? std::strrchr(text.data(), ')') : nullptr;  // may contain spaces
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

Range functionAt(void* address)
{
    Dl_info info;
    void* symbol = nullptr;
    if (dladdr1(address, &info, &symbol, RTLD_DL_SYMENT) == 0 || !symbol)
        return {};
    const auto begin = uintptr_t(info.dli_saddr);
    return {.begin = begin, .end = begin + static_cast<const ElfW(Sym)*>(symbol)->st_size};
}

Range s_library;   // the C library
Range s_loader;    // the dynamic loader
Range s_iterator;  // dl_iterate_phdr(), which holds a lock of the loader during its callbacks

bool isLoader(uintptr_t address) { return s_loader.contains(address) || s_iterator.contains(address); }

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
    if (isLoader(address))
        return true;
    return s_library.contains(address) && result != -EINTR
        && std::memcmp(reinterpret_cast<const void*>(address), systemCall.data(), systemCall.size()) != 0;
}

// Can be called in a signal handler.
bool isReadable(uintptr_t address)
{
    // The kernel reads the set of signals before it rejects the first argument.
    return syscall(SYS_rt_sigprocmask, -1, address & ~uintptr_t(7), nullptr, 8) == 0 || errno != EFAULT;
}

// Whether the loader seems to have called what the thread runs, such as the initialisation of a library, and so holds
// its lock meanwhile. A return address that an earlier call has left on the stack looks the same. `end` is where the
// stack was when the watched call began; a plug-in may have changed to a stack of its own.
[[gnu::no_sanitize_address]] bool isCalledByLoader(const ucontext_t& place, uintptr_t end)
{
    constexpr uintptr_t page = 4096, largest = 8 << 20;
#if defined(__x86_64__)
    const auto begin = uintptr_t(place.uc_mcontext.gregs[REG_RSP]) & ~uintptr_t(7);
#else
    const auto begin = uintptr_t(place.uc_mcontext.sp) & ~uintptr_t(7);
#endif
    for (uintptr_t word = begin; word != end && word - begin < largest; word += sizeof(word)) {
        if ((word == begin || word % page == 0) && !isReadable(word))
            return false;
        if (isLoader(*reinterpret_cast<const volatile uintptr_t*>(word)))
            return true;
    }
    return false;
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
        s_library = libraryAt(reinterpret_cast<void*>(&gnu_get_libc_version));
        s_loader = libraryAt(reinterpret_cast<void*>(_r_debug.r_ldbase));
        s_iterator = functionAt(reinterpret_cast<void*>(&dl_iterate_phdr));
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
                syscall(SYS_tgkill, getpid(), watch.m_thread.load(), signalToLeave());
                std::this_thread::sleep_for(milliseconds(1));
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
    m_stack = uintptr_t(__builtin_frame_address(0)) & ~uintptr_t(7);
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
    if (!mayHoldSharedLock(context) && (watch->m_mayLeaveLoader || !isCalledByLoader(context, watch->m_stack)))
        siglongjmp(watch->m_wayOut, 1);
    errno = error;
}
