// One word that one thread sets and others read, used like a plain variable. It orders nothing else: what must be seen
// together with it belongs into the RoutingPlan or behind a release and acquire.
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

    // For the only writer: no other thread may change the word meanwhile.
    void add(T amount) { set(static_cast<T>(get() + amount)); }
    // For several writers: the largest value stays.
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
