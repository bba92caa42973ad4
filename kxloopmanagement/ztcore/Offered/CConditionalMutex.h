// A mutex with a condition value, such as the state of the data that it guards. Threads can wait for a certain value.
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
    // Waits until the value is `value`, then locks. Returns false after `timeout` seconds.
    [[nodiscard]] bool lockWhen(int32_t value, double timeout);

    // These throw a CException if the mutex is not locked.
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
