// An atomic with relaxed memory order that is used like a plain variable: one thread writes, others read. It does not
// order other memory accesses: data that must be consistent with it belong into the RoutingPlan, or need release and
// acquire.
#pragma once

#include <atomic>

inline namespace kxaudioengine {

template <typename T>
class Relaxed {
public:
    constexpr Relaxed(T value = {}) : m_value(value) {}
    Relaxed(const Relaxed& other) : m_value(other.get()) {}
    Relaxed& operator=(const Relaxed& other)
    {
        set(other.get());
        return *this;
    }
    T operator=(T value)
    {
        set(value);
        return value;
    }

    operator T() const { return get(); }
    T get() const { return m_value.load(std::memory_order_relaxed); }
    void set(T value) { m_value.store(value, std::memory_order_relaxed); }

    // Not atomic: only for values with a single writing thread.
    void add(T amount) { set(static_cast<T>(get() + amount)); }
    // Atomic maximum, for several writing threads.
    void raiseTo(T value)
    {
        T seen = get();
        while (seen < value && !m_value.compare_exchange_weak(seen, value, std::memory_order_relaxed)) {
        }
    }

private:
    std::atomic<T> m_value;
    static_assert(std::atomic<T>::is_always_lock_free);
};

}  // namespace kxaudioengine
