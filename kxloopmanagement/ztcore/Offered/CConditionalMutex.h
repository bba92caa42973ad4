// A lock with a number that others can wait for: the state of what it guards.
//
//     CConditionalMutex queue(Empty);
//     queue.lockWhen(Filled);                        // a consumer
//     queue.unlockWith(Empty);
//
//     const std::lock_guard lock(queue);             // whatever its state
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace ztcore {

class CConditionalMutex {
public:
    explicit CConditionalMutex(int32_t conditionValue = 0) : m_conditionValue(conditionValue) {}

    void lock();
    void lockWhen(int32_t value);
    // False when it could not be locked with that value within so many seconds.
    [[nodiscard]] bool lockWhen(int32_t value, double timeout);

    // These throw a CException when it is not locked.
    void unlock();
    void unlockWith(int32_t value);
    int32_t getConditionValue() const;

private:
    void release(const int32_t* value);

    mutable std::mutex m_mutex;  // held only for a moment
    std::condition_variable m_changed;
    bool m_locked = false;
    int32_t m_conditionValue;
};

}  // namespace ztcore
