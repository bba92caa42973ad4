// The thread that ticks the stage. Missed ticks are skipped. Main thread, unless noted otherwise.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

class CalculateThread {
public:
    // All three functions are called on the thread.
    struct Work {
        std::function<void()> begin;
        std::function<void()> tick;
        std::function<void()> end;
    };

    CalculateThread(std::chrono::nanoseconds period, Work work);
    // Waits until the thread has ended.
    ~CalculateThread();

    // Runs a tick at once, and the next one a period later. Of two ticks in a row only the first can come early, so
    // that calls in quick succession cannot keep the thread busy. From any thread.
    void hurry();
    // At rest, ticks are rarer. The end of the rest hurries. From any thread.
    void setAtRest(bool isAtRest);

private:
    using Time = std::chrono::steady_clock::time_point;

    void run(std::chrono::nanoseconds period, const Work& work);
    // Returns false if the thread is to end. An early tick makes `due` earlier.
    bool waitForTick(Time& due);

    std::atomic<bool> m_isAtRest = false;
    std::mutex m_lock;
    std::condition_variable m_changed;
    bool m_endThreadedCalculate = false;
    bool m_isHurried = false;
    bool m_cameEarly = false;  // the last tick came early
    std::thread m_thread;
};
