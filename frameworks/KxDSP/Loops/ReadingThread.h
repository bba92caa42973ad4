// A thread that reads files on while they play. A disk that has gone can hold it up for long: nobody waits for that,
// and the thread may outlive whoever has made it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

#include "platform/base/Semaphore.h"

class ReadingThread {
public:
    // `work` does a little and returns whether there is more to do. It is called again and again, and after each
    // wake(). All that it uses has to be its own.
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
