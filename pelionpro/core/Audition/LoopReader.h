// The thread that reads loops on while they play. A disk that has gone can hold it up for long, and nobody waits for
// that.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "frameworks/KxDSP/Loops/SoundStream.h"
#include "platform/base/Semaphore.h"

namespace pelion {

class LoopReader {
public:
    LoopReader();
    ~LoopReader();
    LoopReader(const LoopReader&) = delete;
    LoopReader& operator=(const LoopReader&) = delete;

    // Waits for the thread, though not for long. Call it before locks are taken for the rest. Main thread.
    void end();

    // The loops that play, in place of those before. Main thread.
    void setStreams(std::vector<std::shared_ptr<SoundStream>> streams);
    // One of them needs more. The playing thread.
    void wake() { m_state->hasWork.post(); }
    // What plays could not be read. Any thread.
    bool hasFailed() const { return m_state->hasFailed; }

private:
    struct State {
        void run();

        std::mutex mutex;
        std::vector<std::shared_ptr<SoundStream>> streams;  // with the mutex
        Semaphore hasWork;
        std::atomic<bool> hasFailed = false;
        std::atomic<bool> ends = false;
        Semaphore hasEnded;
    };
    const std::shared_ptr<State> m_state = std::make_shared<State>();
    std::thread m_thread;
};

}  // namespace pelion
