// A thread that streams files from disk during playback. It can hang if a disk becomes unavailable, so the destructor
// does not wait for it: the thread can outlive this object.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

#include "platform/base/Semaphore.h"

class ReadingThread {
public:
    // `work` does a small step and returns whether there is more to do. It is called repeatedly until it returns false,
    // and after each wake(). It must own everything that it uses.
    explicit ReadingThread(std::function<bool()> work);
    ~ReadingThread();
    ReadingThread(const ReadingThread&) = delete;
    ReadingThread& operator=(const ReadingThread&) = delete;

    // Real-time safe.
    void wake() { m_state->hasWork.post(); }

private:
    struct State {
        Semaphore hasWork;
        std::atomic<bool> ends = false;
        Semaphore hasEnded;
    };
    const std::shared_ptr<State> m_state = std::make_shared<State>();
    std::thread m_thread;
};
