// Streams one loop from disk while it plays. Each loop has its own thread, so that a slow disk does not delay others.
#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "frameworks/KxDSP/Loops/ReadingThread.h"
#include "frameworks/KxDSP/Loops/SoundStream.h"

namespace pelion {

class LoopReader {
public:
    explicit LoopReader(std::shared_ptr<SoundStream> stream)
        : m_thread([stream = std::move(stream), hasFailed = m_hasFailed] {
              const auto result = stream->work();
              if (result == SoundStream::Work::FileFails)
                  *hasFailed = true;
              return result == SoundStream::Work::MoreToDo;
          })
    {
    }

    // Requests more data. Real-time safe.
    void wake() { m_thread.wake(); }
    // Thread-safe.
    bool hasFailed() const { return *m_hasFailed; }

private:
    const std::shared_ptr<std::atomic<bool>> m_hasFailed = std::make_shared<std::atomic<bool>>(false);
    ReadingThread m_thread;
};

}  // namespace pelion
