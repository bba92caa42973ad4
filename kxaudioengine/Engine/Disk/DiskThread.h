// Threads for disk access on behalf of real-time threads:
//
//     struct Reader : DiskJob { void work() override { ... } };
//     const auto reader = std::make_shared<Reader>();
//     DiskThread::forPlaying().post(reader);          // real-time safe
//
// There are separate threads for different purposes, so that a slow disk delays only what is stored on it.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/base/HandoffQueue.h"
#include "platform/base/Semaphore.h"

inline namespace kxaudioengine {

class DiskJob {
public:
    virtual ~DiskJob() = default;
    // Does all pending work. Runs on one disk thread at a time; if it is posted meanwhile, it runs again.
    virtual void work() = 0;

private:
    friend class DiskThread;
    enum State { Resting, Posted, Working, WorkingAndPosted };
    std::atomic<State> m_state = Resting;
};

class DiskThread {
public:
    // The threads for recordings, for tracks, and for streaming samples and loops.
    static DiskThread& forRecording();
    static DiskThread& forPlaying();
    static DiskThread& forSamples();

    // Starts `count` threads that share the work.
    DiskThread(const std::string& name, int count);
    DiskThread(const DiskThread&) = delete;
    DiskThread& operator=(const DiskThread&) = delete;

    // Never blocks. Work that is posted several times before it starts runs only once. When called on a real-time
    // thread, another owner must keep the work alive, so that the real-time thread does not free it.
    void post(const std::shared_ptr<DiskJob>& work);

private:
    void run();

    HandoffQueue<std::shared_ptr<DiskJob>> m_work {4095};
    std::mutex m_taking;  // held by a disk thread while it takes work
    Semaphore m_wake;
    std::vector<std::thread> m_threads;
};

}  // namespace kxaudioengine
