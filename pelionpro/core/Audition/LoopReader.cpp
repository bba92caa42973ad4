/*
 * Does the file work of one loop on a thread of its own, which sleeps on hasWork when there is
 * nothing more to do.
 */
#include "pelionpro/core/Audition/LoopReader.h"

namespace pelion {

LoopReader::LoopReader(std::shared_ptr<SoundStream> stream)
    : m_state(std::make_shared<State>(std::move(stream))), m_thread([state = m_state] { state->run(); })
{
}

LoopReader::~LoopReader()
{
    constexpr uint64_t patience = 100'000;  // microseconds
    // Set before the post, so that the woken thread sees it and leaves run().
    m_state->ends = true;
    m_state->hasWork.post();
    // A thread stuck in a slow read is left behind after 0.1 seconds; its own share keeps the
    // State alive.
    if (m_state->hasEnded.waitFor(patience))
        m_thread.join();
    else
        m_thread.detach();
}

void LoopReader::State::run()
{
    while (!ends) {
        const auto result = stream->work();
        if (result == SoundStream::Work::FileFails)
            hasFailed = true;
        if (result != SoundStream::Work::MoreToDo)
            hasWork.wait();
    }
    hasEnded.post();
}

}  // namespace pelion
