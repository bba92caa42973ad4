#include "platform/base/WriteShield.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <array>
#include <charconv>
#include <chrono>
#include <climits>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <string>

#include "platform/base/FileWait.h"
#include "platform/base/SystemFile.h"
#include "platform/base/WatchingThread.h"

namespace {

constexpr std::chrono::milliseconds kInterval(100);

// Whether the thread sleeps in a system call that opens or shortens this file by its path.
bool waitsFor(const std::string& thread, const struct stat& file)
{
    std::array<char, 512> room {};
    const std::string call(readSystemFile(("/proc/self/task/" + thread + "/syscall").c_str(), room));
    long number = -1;
    unsigned long first = 0, second = 0;
    if (std::sscanf(call.c_str(), "%ld %lx %lx", &number, &first, &second) != 3)
        return false;
    const bool hasFolder = number == SYS_openat || number == SYS_openat2;
    const bool hasPath = hasFolder || number == SYS_truncate
#ifdef SYS_open
        || number == SYS_open || number == SYS_creat
#endif
        ;
    if (!hasPath)
        return false;
    // The thread may go on meanwhile, and free the path.
    std::array<char, PATH_MAX + 1> path {};
    const Descriptor memory(::open("/proc/self/mem", O_RDONLY | O_CLOEXEC));
    struct stat status {};
    return ::pread(memory.get(), path.data(), path.size() - 1, off_t(hasFolder ? second : first)) > 0
        && ::fstatat(hasFolder ? int(first) : AT_FDCWD, path.data(), &status, 0) == 0 && status.st_dev == file.st_dev
        && status.st_ino == file.st_ino;
}

// Has the threads of this program fail that wait to write to the file. Returns false if there are none.
bool endWritingTo(int descriptor)
{
    struct stat file {};
    std::error_code error;
    bool hasEnded = false;
    if (::fstat(descriptor, &file) != 0)
        return false;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/task", error)) {
        const std::string thread = entry.path().filename();
        if (!waitsFor(thread, file))
            continue;
        int number = 0;
        std::from_chars(thread.data(), thread.data() + thread.size(), number);
        interruptSystemCall(number);
        hasEnded = true;
    }
    return hasEnded;
}

}  // namespace

WatchingThread<WriteShield>& WriteShield::watcher()
{
    static auto& thread = *new WatchingThread<WriteShield>(kInterval, [](WriteShield& shield) { shield.look(); });
    return thread;
}

// While this program has a lease for reading, the system lets nobody open the file for writing, not even this program.
// It tells with a signal that somebody waits. Without F_SETSIG, which the end of a lease undoes, that ends the program.
bool WriteShield::takeLease()
{
    return ::fcntl(m_file.get(), F_SETSIG, SIGURG) == 0 && ::fcntl(m_file.get(), F_SETLEASE, F_RDLCK) == 0;
}

WriteShield::WriteShield(Descriptor file) : m_file(std::move(file))
{
    allowManyFiles();  // a concert can have thousands of samples
    m_hasLease = takeLease();
    if (m_hasLease || errno == EAGAIN)  // somebody writes to it just now
        watcher().add(*this);
}

WriteShield::~WriteShield() { watcher().remove(*this); }

void WriteShield::look()
{
    if (m_hasLease) {
        const bool isWanted = ::fcntl(m_file.get(), F_GETLEASE) != F_RDLCK;
        if (!isWanted)
            return;
        if (endWritingTo(m_file.get())) {
            m_wasNeeded = true;
            return;
        }
        ::fcntl(m_file.get(), F_SETLEASE, F_UNLCK);  // other programs go on
    }
    m_hasLease = takeLease();
}
