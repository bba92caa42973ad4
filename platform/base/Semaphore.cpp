/*
 * Wraps a POSIX semaphore for the threads of one process, and resumes waits that a signal has
 * interrupted.
 */
#include "platform/base/Semaphore.h"

#include <cerrno>
#include <ctime>

#include "platform/base/Clock.h"
#include "platform/base/Sanitizers.h"

#if CORVINA_THREAD_SANITIZER
#include <sanitizer/tsan_interface.h>
#endif

Semaphore::Semaphore(unsigned count) { sem_init(&m_semaphore, 0, count); }

Semaphore::~Semaphore() { sem_destroy(&m_semaphore); }

void Semaphore::post() { sem_post(&m_semaphore); }

void Semaphore::wait()
{
    while (sem_wait(&m_semaphore) != 0) {
        // A signal came in between.
    }
}

bool Semaphore::waitFor(uint64_t microseconds)
{
    // An absolute deadline, so that resuming after a signal does not start the whole time again.
    // nanosecondsNow() must count on CLOCK_MONOTONIC, too.
    const uint64_t end = nanosecondsNow() + microseconds * 1000;
    timespec deadline {};
    // For example, 2,500,000,000 ns become 2 s and 500,000,000 ns, as tv_nsec must stay below one
    // second.
    deadline.tv_sec = static_cast<time_t>(end / 1'000'000'000);
    deadline.tv_nsec = static_cast<long>(end % 1'000'000'000);
    while (sem_clockwait(&m_semaphore, CLOCK_MONOTONIC, &deadline) != 0) {
        if (errno == ETIMEDOUT)
            return false;
    }
#if CORVINA_THREAD_SANITIZER
    __tsan_acquire(&m_semaphore);  // it does not know sem_clockwait
#endif
    return true;
}

bool Semaphore::tryWait() { return sem_trywait(&m_semaphore) == 0; }
