/*
 * Makes a lock that can be held for long from a flag, a number and a condition variable. The inner
 * mutex guards both and is given up while a thread waits. Each way to lock waits for its condition
 * and then sets the flag; both ways to unlock go through release(), which clears it and wakes the
 * waiters to check again.
 */
#include "kxloopmanagement/ztcore/Offered/CConditionalMutex.h"

#include <algorithm>
#include <chrono>

#include "kxloopmanagement/ztcore/CException.h"

namespace ztcore {

void CConditionalMutex::lock()
{
    std::unique_lock moment(m_mutex);
    m_changed.wait(moment, [this] { return !m_locked; });
    m_locked = true;
}

void CConditionalMutex::lockWhen(int32_t value)
{
    std::unique_lock moment(m_mutex);
    m_changed.wait(moment, [&] { return !m_locked && m_conditionValue == value; });
    m_locked = true;
}

bool CConditionalMutex::lockWhen(int32_t value, double timeout)
{
    constexpr double kLongest = 1e9;  // 30 years, which the clock can still count
    const std::chrono::duration<double> seconds(std::clamp(timeout, 0.0, kLongest));
    std::unique_lock moment(m_mutex);
    // The condition is checked before any waiting, so a timeout of 0 or less is a single try.
    if (!m_changed.wait_for(moment, std::chrono::duration_cast<std::chrono::nanoseconds>(seconds),
            [&] { return !m_locked && m_conditionValue == value; }))
        return false;
    m_locked = true;
    return true;
}

void CConditionalMutex::unlock() { release(nullptr); }
void CConditionalMutex::unlockWith(int32_t value) { release(&value); }

void CConditionalMutex::release(const int32_t* value)
{
    const std::lock_guard moment(m_mutex);
    if (!m_locked)
        CParamException("it is not safe to change m_locked if the instance isn't locked!").raise();
    m_locked = false;
    // A null pointer keeps the value, so unlock() leaves the state as the former holder set it.
    if (value)
        m_conditionValue = *value;
    m_changed.notify_all();  // all threads, as a single one might wait for another value
}

int32_t CConditionalMutex::getConditionValue() const
{
    const std::lock_guard moment(m_mutex);
    if (!m_locked)
        CParamException("it is not safe to access m_conditionValue if we're not locked!").raise();
    return m_conditionValue;
}

}  // namespace ztcore
