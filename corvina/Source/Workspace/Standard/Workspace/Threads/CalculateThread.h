// The thread that ticks the stage. Ticks that it has missed are left out. Main thread, where nothing else is said.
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

    // Ticks at once, and again a period later. Of two ticks in a row only the first can come early, so that they never
    // follow one another without end. From any thread.
    void hurry();

private:
    using Time = std::chrono::steady_clock::time_point;

    void run(std::chrono::nanoseconds period, const Work& work);
    // False when the thread is to end. A tick that comes early makes `due` earlier.
    bool waitForTick(Time& due);

    std::mutex m_lock;
    std::condition_variable m_changed;
    bool m_endThreadedCalculate = false;
    bool m_isHurried = false;
    bool m_cameEarly = false;  // the last tick
    std::thread m_thread;
};
