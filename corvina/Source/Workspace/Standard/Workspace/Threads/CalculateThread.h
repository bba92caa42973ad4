// The thread that ticks the stage. Ticks that it has missed are left out. Main thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

class CalculateThread {
public:
    // All three are called on the thread.
    struct Work {
        std::function<void()> begin;
        std::function<void()> tick;
        std::function<void()> end;
    };

    CalculateThread(std::chrono::nanoseconds period, Work work);
    // Returns when the thread has ended.
    ~CalculateThread();

private:
    void run(std::chrono::nanoseconds period, const Work& work);
    bool sleepUntil(std::chrono::steady_clock::time_point time);

    std::mutex m_lock;
    std::condition_variable m_end;
    bool m_endThreadedCalculate = false;
    std::thread m_thread;
};
