// Wakes one thread from another. post() neither locks nor waits, so that a device thread may call it.
#pragma once

#include <semaphore.h>

#include <cstdint>

class Semaphore {
public:
    explicit Semaphore(unsigned count = 0);
    ~Semaphore();
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    // Raises the count and wakes one waiting thread. From any thread, the playing ones too.
    void post();

    // Waits until the count is above 0 and lowers it.
    void wait();
    // The same for at most `microseconds`; false when the time ran out.
    bool waitFor(uint64_t microseconds);
    // The same without waiting; false when the count is 0.
    bool tryWait();

private:
    sem_t m_semaphore;
};
