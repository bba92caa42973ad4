// An object that the main thread replaces while a real-time thread uses it, and uses the one before for a moment more,
// to fade it out. Nobody waits.
//
//     m_file.replace(std::move(file));           // the main thread
//     m_file.collect();                          // now and then: frees what nobody uses any more
//
//     if (m_file.hasNews())                      // the real-time thread, when it has let go of the one before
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
    // ---- The main thread

    void replace(std::shared_ptr<T> object)
    {
        m_newest = object.get();
        m_objects.push_back(std::move(object));
        collect();
    }
    std::shared_ptr<T> newest() const { return m_objects.empty() ? nullptr : m_objects.back(); }
    // All that may be in use, the newest last.
    const std::vector<std::shared_ptr<T>>& objects() const { return m_objects; }
    void collect()
    {
        // In this order: what is no longer current is the previous one by then.
        const T* newest = m_newest;
        const T* current = m_current;
        const T* previous = m_previous;
        std::erase_if(m_objects, [&](const auto& object) {
            return object.get() != newest && object.get() != current && object.get() != previous;
        });
    }

    // ---- The real-time thread

    bool hasNews() const { return m_newest != m_current; }
    // The one before stays the previous one until letGoOfPrevious().
    void takeNews()
    {
        m_previous = m_current.load();
        T* newest = nullptr;
        // It says what it uses, and then looks whether that was still the newest.
        do {
            newest = m_newest;
            m_current = newest;
        } while (newest != m_newest);
    }
    T* current() const { return m_current; }
    void letGoOfPrevious() { m_previous = nullptr; }

private:
    std::vector<std::shared_ptr<T>> m_objects;  // the newest last
    std::atomic<T*> m_newest = nullptr;
    std::atomic<T*> m_current = nullptr;
    std::atomic<T*> m_previous = nullptr;
};
