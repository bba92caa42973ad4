// The thread on which the framework listens to what is played, 30 times a second. It exists only while somebody
// listens, and never holds up those that play.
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

    // Main thread. Calls begin soon; they have ended when remove() returns.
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
