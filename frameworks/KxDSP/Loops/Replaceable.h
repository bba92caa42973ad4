// An object that the main thread can replace while a real-time thread is using it. The real-time thread can keep using
// the previous object until it has faded out. Lock-free.
//
//     m_file.replace(std::move(file));           // the main thread
//     m_file.collect();                          // call it regularly: frees objects that are no longer used
//
//     if (m_file.hasNews())                      // real-time thread, after releasing the previous one
//         m_file.takeNews();
//     m_file.current() ... m_file.letGoOfPrevious();
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

template <typename T>
class Replaceable {
public:
    // ---- Main thread

    void replace(std::shared_ptr<T> object)
    {
        m_newest = object.get();
        m_objects.push_back(std::move(object));
        collect();
    }
    std::shared_ptr<T> newest() const { return m_objects.empty() ? nullptr : m_objects.back(); }
    // All objects that may be in use, newest last.
    const std::vector<std::shared_ptr<T>>& objects() const { return m_objects; }
    void collect()
    {
        // The order matters: an object that is no longer current has already become the previous one.
        const T* newest = m_newest;
        const T* current = m_current;
        const T* previous = m_previous;
        std::erase_if(m_objects, [&](const auto& object) {
            return object.get() != newest && object.get() != current && object.get() != previous;
        });
    }

    // ---- Real-time thread

    bool hasNews() const { return m_newest != m_current; }
    // The replaced object stays available as the previous one until letGoOfPrevious().
    void takeNews()
    {
        m_previous = m_current.load();
        T* newest = nullptr;
        // First publishes which object it uses, then checks that it is still the newest.
        do {
            newest = m_newest;
            m_current = newest;
        } while (newest != m_newest);
    }
    T* current() const { return m_current; }
    void letGoOfPrevious() { m_previous = nullptr; }

private:
    std::vector<std::shared_ptr<T>> m_objects;  // newest last
    std::atomic<T*> m_newest = nullptr;
    std::atomic<T*> m_current = nullptr;
    std::atomic<T*> m_previous = nullptr;
};
