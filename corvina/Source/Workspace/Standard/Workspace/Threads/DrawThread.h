// The thread that has the stage's OpenGL context. It sleeps until it is woken for a frame or handed a job, and never
// waits for another thread. Main thread, where nothing else is said.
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

    // Takes the context to the thread, which calls `frame` after each wake().
    void start(GLContext& gl, std::function<void()> frame);
    // Returns when the thread has ended and let go of the context.
    void stop();
    bool isRunning() const { return m_thread.joinable(); }

    // From any thread but those that play. Several wake-ups before a frame are one.
    void wake();
    // No frame begins while it is paused; jobs still run.
    void setPaused(bool isPaused);
    bool isPaused() const;

    // Has the job run with the context current: on the thread, after the jobs before it; or at once on the calling
    // thread, when that has the context or there is no other. So a job may run further jobs.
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
