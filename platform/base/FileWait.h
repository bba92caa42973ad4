// Scope guard for third-party code that opens files by their paths, such as a plug-in's. Even if a file was checked
// before, somebody else can exchange it for a pipe just then, and the thread would wait for that for ever.
//
//     const FileWait wait;
//     plugIn.restore(settings);
//     if (wait.wasEnded())          // at least one file could not be read
//
// Once the thread has waited for two seconds to open a file, or to read from a named pipe or a device, that call fails
// or finds the file empty. Guards the thread that makes it. Not real-time safe.
#pragma once

#include <atomic>
#include <string>

class FileWait {
public:
    FileWait();
    ~FileWait();
    FileWait(const FileWait&) = delete;
    FileWait& operator=(const FileWait&) = delete;

    bool wasEnded() const { return m_wasEnded; }

private:
    class Watcher;

    const int m_thread;
    std::atomic<bool> m_wasEnded = false;

    // Only used by the watching thread.
    std::string m_last;  // how the thread has slept at the last look
    int m_numSame = 0;   // looks since then
};

// Has the system call fail in which this thread of the program sleeps.
void interruptSystemCall(int thread);
