// Threads that work on files for those that play:
//
//     struct Reader : DiskWork { void work() override { ... } };
//     const auto reader = std::make_shared<Reader>();
//     DiskThread::forPlaying().post(reader);          // any thread, those that play too
//
// Each has its own files to wait for, so that a slow disk holds up only what lies on it.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/base/HandoffQueue.h"
#include "platform/base/Semaphore.h"

inline namespace kxaudioengine {

class DiskWork {
public:
    virtual ~DiskWork() = default;
    // Does all that is to be done now. On one disk thread at a time; posted meanwhile, it comes once more.
    virtual void work() = 0;

private:
    friend class DiskThread;
    enum State { Resting, Posted, Working, WorkingAndPosted };
    std::atomic<State> m_state = Resting;
};

class DiskThread {
public:
    // For recordings, for tracks, and for samples and loops that play while they are read.
    static DiskThread& forRecording();
    static DiskThread& forPlaying();
    static DiskThread& forSamples();

    // `count` threads that share the work.
    DiskThread(const std::string& name, int count);
    DiskThread(const DiskThread&) = delete;
    DiskThread& operator=(const DiskThread&) = delete;

    // Never waits. Work that is posted again before its turn comes once. A real-time thread calls this while somebody
    // else keeps the work alive, or it might be the one to free it.
    void post(const std::shared_ptr<DiskWork>& work);

private:
    void run();

    HandoffQueue<std::shared_ptr<DiskWork>> m_work {4095};
    std::mutex m_taking;  // the threads'
    Semaphore m_wake;
    std::vector<std::thread> m_threads;
};

}  // namespace kxaudioengine
