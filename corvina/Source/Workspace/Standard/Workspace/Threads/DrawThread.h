// The thread that has the stage's OpenGL context. It sleeps until it is woken for a frame or handed a job, and never
// waits for another thread. Main thread, unless noted otherwise.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

class GLContext;

class DrawThread {
public:
    ~DrawThread() { stop(); }

    // Moves the context to the thread, which calls `frame` after each wake().
    void start(GLContext& gl, std::function<void()> frame);
    // Waits until the thread has ended and released the context. Jobs that it has not begun are dropped.
    void stop();
    bool isRunning() const { return m_thread.joinable(); }

    // Several calls before a frame cause only one frame. Thread-safe, but not real-time safe.
    void wake();
    // No frame begins while it is paused; jobs still run.
    void setPaused(bool isPaused);
    bool isPaused() const;

    // Runs the job with the context current: on the thread, after the jobs before it; or at once on the calling thread,
    // if that has the context or there is no draw thread. So a job may run further jobs.
    std::future<void> run(GLContext& gl, std::function<void()> job);

private:
    void threadedDraw(GLContext& gl, const std::function<void()>& frame);

    mutable std::mutex m_lock;
    std::condition_variable m_changed;
    bool m_isWoken = false;
    bool m_pauseThreadedDraw = false;
    bool m_endThreadedDraw = false;
    std::deque<std::packaged_task<void()>> m_jobs;
    std::thread m_thread;
};
