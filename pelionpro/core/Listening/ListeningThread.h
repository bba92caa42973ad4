// The thread for analysing sound (tuner, feedback detection). Calls its listeners 30 times a second, and exists only
// while there are any. Never blocks real-time threads.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

namespace pelion {

class ListeningThread {
public:
    static constexpr int kCallsPerSecond = 30;

    static ListeningThread& shared();
    ~ListeningThread();

    // Main thread only. remove() waits for a running call; none follows.
    void add(const void* listener, std::function<void()> listen);
    void remove(const void* listener);

private:
    void run();

    std::mutex m_mutex;  // held during the calls
    std::condition_variable m_ended;
    std::map<const void*, std::function<void()>> m_listeners;
    bool m_ends = false;
    std::thread m_thread;
};

}  // namespace pelion
