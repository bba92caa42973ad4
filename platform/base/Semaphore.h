// A counting semaphore. post() is real-time safe.
#pragma once

#include <semaphore.h>

#include <cstdint>

class Semaphore {
public:
    explicit Semaphore(unsigned count = 0);
    ~Semaphore();
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    // Increments the count and wakes one waiting thread. Real-time safe.
    void post();

    // Waits until the count is above 0, then decrements it.
    void wait();
    // Like wait(), but returns false after `microseconds`.
    bool waitFor(uint64_t microseconds);
    // Like wait(), but returns false at once if the count is 0.
    bool tryWait();

private:
    sem_t m_semaphore;
};
