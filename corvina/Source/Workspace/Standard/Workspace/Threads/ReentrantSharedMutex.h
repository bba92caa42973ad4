// A shared mutex that a thread can lock repeatedly. The writer may lock it again, for reading and for writing; a reader
// may lock it again for reading, even while a writer waits. A reader cannot become the writer. Use it with
// std::unique_lock and std::shared_lock.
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
    int m_waitingWriters = 0;  // new readers wait for these
    std::map<std::thread::id, int> m_readerDepths;
};
