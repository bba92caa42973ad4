// Lets engine code run work on the application's main thread. The application installs a dispatcher at start-up; tests
// use a manual one:
//
//     ManualMainThread mainThread;
//     engine.start();
//     mainThread.run(std::chrono::milliseconds(100));      // everything due within 100 ms
#pragma once

#include <chrono>
#include <functional>
#include <memory>

// Queues `call` for the main thread's event loop and returns at once; order is kept. Thread-safe, but not real-time
// safe.
void callOnMainThread(std::function<void()> call);

// Calls `fire` on the main thread every `interval`, from start() until stop() or destruction. Main thread only.
class MainThreadTimer {
public:
    MainThreadTimer(std::chrono::microseconds interval, std::function<void()> fire);
    ~MainThreadTimer();
    MainThreadTimer(const MainThreadTimer&) = delete;
    MainThreadTimer& operator=(const MainThreadTimer&) = delete;

    void start();
    // `fire` is not called again afterwards. Can be called from within `fire`.
    void stop();
    bool isRunning() const { return m_run != nullptr; }

private:
    struct Run;
    std::chrono::microseconds m_interval;
    std::function<void()> m_fire;
    std::shared_ptr<Run> m_run;
};

// How calls reach the main thread. Without an installed dispatcher, calls are logged and dropped.
class MainThreadDispatcher {
public:
    virtual ~MainThreadDispatcher() = default;
    // Runs `call` on the main thread after `delay`; 0: at the next iteration of its event loop. Thread-safe.
    virtual void callAfter(std::chrono::microseconds delay, std::function<void()> call) = 0;
};

void installMainThread(std::shared_ptr<MainThreadDispatcher> dispatcher);

// A simulated main thread whose clock only advances in run(). Installed as the dispatcher for as long as it lives.
class ManualMainThread {
public:
    ManualMainThread();
    ~ManualMainThread();
    ManualMainThread(const ManualMainThread&) = delete;
    ManualMainThread& operator=(const ManualMainThread&) = delete;

    // Advances the clock by `time` and runs all calls that are due by then, in order, on the calling thread.
    void run(std::chrono::microseconds time = {});

private:
    class Calls;
    std::shared_ptr<Calls> m_calls;
};
