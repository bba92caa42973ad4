/*
 * Calls the registered functions in turn on one thread, which the first add() starts and the last
 * remove() joins. The mutex is held during the calls, so a listener must not call add() or
 * remove() itself.
 */
#include "pelionpro/core/Listening/ListeningThread.h"

#include <chrono>

namespace pelion {

ListeningThread& ListeningThread::shared()
{
    static ListeningThread thread;
    return thread;
}

ListeningThread::~ListeningThread()
{
    while (!m_listeners.empty())
        remove(m_listeners.begin()->first);
}

void ListeningThread::add(const void* listener, std::function<void()> listen)
{
    const std::lock_guard lock(m_mutex);
    m_listeners[listener] = std::move(listen);
    if (!m_thread.joinable())
        m_thread = std::thread([this] { run(); });
}

void ListeningThread::remove(const void* listener)
{
    {
        const std::lock_guard lock(m_mutex);
        m_listeners.erase(listener);
        if (!m_listeners.empty() || !m_thread.joinable())
            return;
        m_ends = true;
    }
    // The lock is released by now, because run() has to get it back to see m_ends and return.
    m_ended.notify_one();
    m_thread.join();
    m_ends = false;
}

void ListeningThread::run()
{
    std::unique_lock lock(m_mutex);
    while (!m_ends) {
        for (const auto& [listener, listen] : m_listeners)
            listen();
        m_ended.wait_for(lock, std::chrono::microseconds(1'000'000 / kCallsPerSecond), [this] { return m_ends; });
    }
}

}  // namespace pelion
