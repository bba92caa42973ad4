#include "pelionpro/core/Audition/LoopReader.h"

namespace pelion {

LoopReader::LoopReader() : m_thread([state = m_state] { state->run(); }) {}

LoopReader::~LoopReader() { end(); }

void LoopReader::end()
{
    if (!m_thread.joinable())
        return;
    constexpr uint64_t patience = 100'000;  // microseconds
    m_state->ends = true;
    m_state->hasWork.post();
    if (m_state->hasEnded.waitFor(patience))
        m_thread.join();
    else
        m_thread.detach();
}

void LoopReader::setStreams(std::vector<std::shared_ptr<SoundStream>> streams)
{
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->streams.swap(streams);
    }
    m_state->hasFailed = false;
    m_state->hasWork.post();
}

void LoopReader::State::run()
{
    while (!ends) {
        std::vector<std::shared_ptr<SoundStream>> current;
        {
            const std::lock_guard lock(mutex);
            current = streams;
        }
        bool hasMore = false;
        for (const auto& stream : current) {
            const auto result = stream->work();
            hasMore = hasMore || result == SoundStream::Work::MoreToDo;
            if (result == SoundStream::Work::FileFails)
                hasFailed = true;
        }
        current.clear();
        if (!hasMore)
            hasWork.wait();
    }
    hasEnded.post();
}

}  // namespace pelion
