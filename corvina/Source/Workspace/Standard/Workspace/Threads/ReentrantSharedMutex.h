// A lock for many readers or one writer. The writer may lock it again, for reading and for writing; a reader may read
// again, also while a writer waits. A reader cannot become the writer. With std::unique_lock and std::shared_lock.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

class ReentrantSharedMutex {
public:
    void lock();
    void unlock();
    void lock_shared();
    void unlock_shared();

private:
    std::mutex m_mutex;
    std::condition_variable m_released;
    std::thread::id m_writer;
    int m_writerDepth = 0;
    int m_waitingWriters = 0;  // new readers let them pass
    std::map<std::thread::id, int> m_readerDepths;
};
