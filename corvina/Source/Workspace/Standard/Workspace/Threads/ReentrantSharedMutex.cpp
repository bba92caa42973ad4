/*
 * Counts the holds per thread under m_mutex, so that only a thread's first hold can wait and only
 * its last release wakes the waiting threads.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Threads/ReentrantSharedMutex.h"

#include "platform/base/Log.h"

void ReentrantSharedMutex::lock()
{
    const auto thread = std::this_thread::get_id();
    std::unique_lock lock(m_mutex);
    if (m_writer != thread) {
        // The wait below needs m_readerDepths to be empty, which the thread's own entry would
        // prevent for good.
        if (m_readerDepths.contains(thread))
            stopProgram("A thread that reads under a lock waits to write under it.");
        ++m_waitingWriters;
        m_released.wait(lock, [&] { return m_writerDepth == 0 && m_readerDepths.empty(); });
        --m_waitingWriters;
        m_writer = thread;
    }
    ++m_writerDepth;
}

void ReentrantSharedMutex::unlock()
{
    const std::lock_guard lock(m_mutex);
    if (--m_writerDepth > 0)
        return;
    m_writer = {};
    m_released.notify_all();
}

void ReentrantSharedMutex::lock_shared()
{
    const auto thread = std::this_thread::get_id();
    std::unique_lock lock(m_mutex);
    // Waiting writers hold back new readers, or a steady stream of readers could keep a writer
    // out.
    if (m_writer != thread && !m_readerDepths.contains(thread))
        m_released.wait(lock, [&] { return m_writerDepth == 0 && m_waitingWriters == 0; });
    ++m_readerDepths[thread];
}

void ReentrantSharedMutex::unlock_shared()
{
    const auto thread = std::this_thread::get_id();
    const std::lock_guard lock(m_mutex);
    if (--m_readerDepths[thread] > 0)
        return;
    // The entry has to go, because lock() tests for an empty map and not for depths of zero.
    m_readerDepths.erase(thread);
    m_released.notify_all();
}
