/*
 * Repeats the work until there is none left, then sleeps until woken; thread and object share the
 * state, which therefore outlives a detached object.
 */
#include "frameworks/KxDSP/Loops/ReadingThread.h"

#include <utility>

ReadingThread::ReadingThread(std::function<bool()> work)
    : m_thread([state = m_state, work = std::move(work)]() mutable {
          while (!state->ends) {
              if (!work())
                  state->hasWork.wait();
          }
          work = nullptr;  // closes the files before the destructor continues
          state->hasEnded.post();
      })
{
}

ReadingThread::~ReadingThread()
{
    constexpr uint64_t patience = 100'000;  // in microseconds
    // Set before the post, so that the woken loop finds it and leaves.
    m_state->ends = true;
    m_state->hasWork.post();
    if (m_state->hasEnded.waitFor(patience))
        m_thread.join();
    else
        m_thread.detach();
}
