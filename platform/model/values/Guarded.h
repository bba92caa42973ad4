// A mutex-protected value for types that std::atomic does not support: strings, rectangles, shared pointers. Reads and
// writes copy the whole value; the lock is held only during the copy.
//
//     QString name() const { return m_name; }
//     void setName(const QString& name) { m_name = name; }
//     Guarded<QString> m_name;
//
// Put values that must be consistent with each other into one struct. Not real-time safe: use Published there.
#pragma once

#include <mutex>
#include <utility>

template <typename T>
class Guarded {
public:
    Guarded() = default;
    Guarded(T value) : m_value(std::move(value)) {}
    Guarded(const Guarded& other) : m_value(other.get()) {}
    Guarded& operator=(const Guarded& other) { return *this = other.get(); }

    T get() const
    {
        const std::lock_guard lock(m_lock);
        return m_value;
    }
    operator T() const { return get(); }

    // The old value is destroyed after the lock has been released.
    Guarded& operator=(T value)
    {
        exchange(std::move(value));
        return *this;
    }
    T exchange(T value)
    {
        const std::lock_guard lock(m_lock);
        return std::exchange(m_value, std::move(value));
    }

    // Calls `edit(value)` under the lock and returns a copy of its result. For a change that depends on the old value.
    template <typename Edit>
    auto update(Edit edit)
    {
        const std::lock_guard lock(m_lock);
        return edit(m_value);
    }

private:
    mutable std::mutex m_lock;
    T m_value {};
};
