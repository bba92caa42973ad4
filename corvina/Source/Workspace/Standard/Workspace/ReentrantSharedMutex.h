// A lock for many readers or one writer, who may lock it again for reading and for writing. With std::unique_lock and
// std::shared_lock.
#pragma once

#include <atomic>
#include <shared_mutex>
#include <thread>

class ReentrantSharedMutex {
public:
    void lock()
    {
        if (isWriting()) {
            ++m_depth;
            return;
        }
        m_mutex.lock();
        m_writer = std::this_thread::get_id();
        m_depth = 1;
    }
    void unlock()
    {
        if (--m_depth > 0)
            return;
        m_writer = std::thread::id();
        m_mutex.unlock();
    }
    void lock_shared()
    {
        if (isWriting())
            ++m_depth;
        else
            m_mutex.lock_shared();
    }
    void unlock_shared()
    {
        if (isWriting())
            --m_depth;
        else
            m_mutex.unlock_shared();
    }

private:
    bool isWriting() const { return m_writer == std::this_thread::get_id(); }

    std::shared_mutex m_mutex;
    std::atomic<std::thread::id> m_writer;
    int m_depth = 0;  // of the writer
};
