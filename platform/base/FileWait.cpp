#include "platform/base/FileWait.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <string>
#include <utility>

#include "platform/base/Descriptor.h"
#include "platform/base/OpenFile.h"
#include "platform/base/SystemFile.h"
#include "platform/base/WatchingThread.h"

namespace {

constexpr std::chrono::milliseconds kInterval(100);
constexpr int kTimeout = 20;  // intervals

// Interrupts system calls. HangWatch uses the one before.
int signalToInterrupt() { return SIGRTMIN + 12; }

// The system call in which a thread sleeps, with its arguments, and how often the thread has slept before: many short
// calls can have the same arguments. Empty if it sleeps in none, or waits for a disk.
std::string sleepOf(int thread)
{
    const auto folder = "/proc/self/task/" + std::to_string(thread);
    std::array<char, 4096> room {}, roomForCall {};
    const auto status = readSystemFile((folder + "/status").c_str(), room);
    const auto switches = status.find("\nvoluntary_ctxt_switches:");
    if (switches == std::string::npos || status.find("\nState:\tS") == std::string::npos)
        return {};
    return std::string(readSystemFile((folder + "/syscall").c_str(), roomForCall)).append(status.substr(switches));
}

// A pipe with a name, or a device. Pipes without one connect a plug-in with its own helpers.
bool canBeEndless(int descriptor)
{
    struct statx status {};
    std::array<char, 1> start {};
    return ::statx(descriptor, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, STATX_TYPE, &status) == 0
        && (S_ISCHR(status.stx_mode)
            || (S_ISFIFO(status.stx_mode) && ::readlink(pathOf(descriptor).c_str(), start.data(), start.size()) == 1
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

void interruptSystemCall(int thread)
{
    static const int signal = [] {
        struct sigaction action {};
        action.sa_handler = [](int) {};
        action.sa_flags = 0;  // no SA_RESTART: the system call has to fail
        sigaction(signalToInterrupt(), &action, nullptr);
        return signalToInterrupt();
    }();
    ::syscall(SYS_tgkill, ::getpid(), thread, signal);
}

class FileWait::Watcher {
public:
    static WatchingThread<FileWait>& shared()
    {
        static auto& thread = *new WatchingThread<FileWait>(kInterval, look);
        return thread;
    }

private:
    static void look(FileWait& guard)
    {
        auto now = sleepOf(guard.m_thread);
        guard.m_numSame = now == guard.m_last ? guard.m_numSame + 1 : 0;
        guard.m_last = std::move(now);
        if (guard.m_numSame < kTimeout || !mustEnd(guard.m_last))
            return;
        guard.m_wasEnded = true;
        interruptSystemCall(guard.m_thread);
    }
};

FileWait::FileWait() : m_thread(int(::gettid())) { Watcher::shared().add(*this); }
FileWait::~FileWait() { Watcher::shared().remove(*this); }
