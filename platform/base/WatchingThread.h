// A thread that looks at all objects of a class, again and again, and sleeps while there are none.
//
//     static auto& thread = *new WatchingThread<Guard>(interval, look);    // once: it runs as long as the program
//     thread.add(guard);
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

template <typename Watched>
class WatchingThread {
public:
    using Look = void (*)(Watched& object);

    WatchingThread(std::chrono::milliseconds interval, Look look) : m_interval(interval), m_look(look)
    {
        std::thread([this] { run(); }).detach();
    }
    WatchingThread(const WatchingThread&) = delete;
    WatchingThread& operator=(const WatchingThread&) = delete;

    void add(Watched& object)
    {
        const std::lock_guard lock(m_mutex);
        m_objects.push_back(&object);
        m_hasWork.notify_one();
    }
    // Waits while the thread looks at its objects. Does nothing if the object was not added.
    void remove(Watched& object)
    {
        const std::lock_guard lock(m_mutex);
        std::erase(m_objects, &object);
    }

private:
    void run()
    {
        std::unique_lock lock(m_mutex);
        while (true) {
            m_hasWork.wait(lock, [this] { return !m_objects.empty(); });
            for (Watched* object : m_objects)
                m_look(*object);
            lock.unlock();
            std::this_thread::sleep_for(m_interval);
            lock.lock();
        }
    }

    const std::chrono::milliseconds m_interval;
    const Look m_look;
    std::mutex m_mutex;
    std::condition_variable m_hasWork;
    std::vector<Watched*> m_objects;
};
