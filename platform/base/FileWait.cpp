#include "platform/base/FileWait.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <mutex>
#include <string>

#include "platform/base/Descriptor.h"
#include "platform/base/OpenFile.h"

namespace {

constexpr std::chrono::milliseconds kInterval(100);
constexpr int kTimeout = 20;  // intervals

// Interrupts system calls. HangWatch uses the one before.
int signalToInterrupt() { return SIGRTMIN + 12; }

void installHandler()
{
    static const int installed = [] {
        struct sigaction action {};
        action.sa_handler = [](int) {};
        action.sa_flags = 0;  // no SA_RESTART: the system call has to fail
        return sigaction(signalToInterrupt(), &action, nullptr);
    }();
    (void)installed;
}

// The system call in which a thread sleeps, with its arguments; empty if it sleeps in none.
std::string systemCallOf(int thread)
{
    std::array<char, 256> text {};
    const Descriptor file(::open(("/proc/self/task/" + std::to_string(thread) + "/syscall").c_str(), O_RDONLY | O_CLOEXEC));
    const ssize_t size = file.isOpen() ? ::read(file.get(), text.data(), text.size()) : 0;
    return {text.data(), size_t(std::max<ssize_t>(size, 0))};
}

// A pipe with a name, or a device. Pipes without one connect a plug-in with its own helpers.
bool canBeEndless(int descriptor)
{
    struct stat status {};
    std::array<char, 1> start {};
    return ::fstat(descriptor, &status) == 0
        && (S_ISCHR(status.st_mode)
            || (S_ISFIFO(status.st_mode) && ::readlink(pathOf(descriptor).c_str(), start.data(), start.size()) == 1
                && start[0] == '/'));
}

// Whether the system call opens a file, or reads from what can be endless. That is replaced by an empty file: libraries
// read again when they were interrupted.
bool mustEnd(const std::string& systemCall)
{
    long number = -1;
    unsigned long first = 0;
    if (std::sscanf(systemCall.c_str(), "%ld %lx", &number, &first) != 2)
        return false;
    const bool opens = number == SYS_openat || number == SYS_openat2
#ifdef SYS_open
        || number == SYS_open
#endif
        ;
    if (opens || (number != SYS_read && number != SYS_readv) || !canBeEndless(int(first)))
        return opens;
    const Descriptor empty(::open("/dev/null", O_RDONLY | O_CLOEXEC));
    return empty.isOpen() && ::dup3(empty.get(), int(first), O_CLOEXEC) >= 0;
}

}  // namespace

FileWait::FileWait()
{
    installHandler();
    m_watch = std::jthread([this, thread = int(::gettid())](const std::stop_token& stop) { watch(stop, thread); });
}

FileWait::~FileWait() = default;

void FileWait::watch(const std::stop_token& stop, int thread)
{
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::unique_lock lock(mutex);
    std::string last;
    int numSame = 0;
    while (!stopped.wait_for(lock, stop, kInterval, [&] { return stop.stop_requested(); })) {
        auto now = systemCallOf(thread);
        numSame = now == last ? numSame + 1 : 0;
        last = std::move(now);
        if (numSame < kTimeout || !mustEnd(last))
            continue;
        m_wasEnded = true;
        ::syscall(SYS_tgkill, ::getpid(), thread, signalToInterrupt());
    }
}
