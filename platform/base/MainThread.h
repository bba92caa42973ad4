// Work that engine code hands to the main thread, which belongs to the application. The application installs the way
// there at its start; a test drives one by hand:
//
//     ManualMainThread mainThread;
//     engine.start();
//     mainThread.run(std::chrono::milliseconds(100));      // everything that falls due within 100 ms
#pragma once

#include <chrono>
#include <functional>
#include <memory>

// Runs `call` on the main thread when its event loop gets control again, and the sooner handed in the sooner. Returns
// at once. From any thread but those that play.
void callOnMainThread(std::function<void()> call);

// Calls `fire` on the main thread every `interval`, from start() on until stop() or the object's end. Main thread only.
class MainThreadTimer {
public:
    MainThreadTimer(std::chrono::microseconds interval, std::function<void()> fire);
    ~MainThreadTimer();
    MainThreadTimer(const MainThreadTimer&) = delete;
    MainThreadTimer& operator=(const MainThreadTimer&) = delete;

    void start();
    // No call comes after it, also not when called from within `fire`.
    void stop();
    bool isRunning() const { return m_run != nullptr; }

private:
    struct Run;
    std::chrono::microseconds m_interval;
    std::function<void()> m_fire;
    std::shared_ptr<Run> m_run;
};

// The way to the main thread. While none is installed, calls are logged and dropped.
class MainThreadDispatcher {
public:
    virtual ~MainThreadDispatcher() = default;
    // Runs `call` on the main thread after `delay`; 0 means at the next turn of its event loop. From any thread.
    virtual void callAfter(std::chrono::microseconds delay, std::function<void()> call) = 0;
};

void installMainThread(std::shared_ptr<MainThreadDispatcher> dispatcher);

// A main thread with a clock of its own that moves only when it is told to. Installed for as long as it lives.
class ManualMainThread {
public:
    ManualMainThread();
    ~ManualMainThread();
    ManualMainThread(const ManualMainThread&) = delete;
    ManualMainThread& operator=(const ManualMainThread&) = delete;

    // Lets `time` pass: runs, on the calling thread, all calls that wait or fall due meanwhile, in order.
    void run(std::chrono::microseconds time = {});

private:
    class Calls;
    std::shared_ptr<Calls> m_calls;
};
