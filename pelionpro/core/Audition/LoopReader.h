// The thread that reads a loop on while it plays. A disk that has gone can hold it up for long; nobody waits for that,
// and no other loop.
#pragma once

#include <atomic>
#include <memory>
#include <thread>
#include <utility>

#include "frameworks/KxDSP/Loops/SoundStream.h"
#include "platform/base/Semaphore.h"

namespace pelion {

class LoopReader {
public:
    explicit LoopReader(std::shared_ptr<SoundStream> stream);
    ~LoopReader();
    LoopReader(const LoopReader&) = delete;
    LoopReader& operator=(const LoopReader&) = delete;

    // The stream needs more. The playing thread.
    void wake() { m_state->hasWork.post(); }
    // Any thread.
    bool hasFailed() const { return m_state->hasFailed; }

private:
    struct State {
        explicit State(std::shared_ptr<SoundStream> read) : stream(std::move(read)) {}
        void run();

        const std::shared_ptr<SoundStream> stream;
        Semaphore hasWork;
        std::atomic<bool> hasFailed = false;
        std::atomic<bool> ends = false;
        Semaphore hasEnded;
    };
    const std::shared_ptr<State> m_state;
    std::thread m_thread;
};

}  // namespace pelion
