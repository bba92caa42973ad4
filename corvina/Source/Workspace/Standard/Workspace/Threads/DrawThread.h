// The thread that has the stage's OpenGL context. It sleeps until it is woken for a frame or handed a job, and never
// waits for another thread. Main thread, where nothing else is said.
#pragma once

#include <condition_variable>
#include <functional>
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

    // Runs the job with the context current, and returns when it is done: on the thread, or on the calling one while
    // there is none. A job may run further jobs.
    void run(GLContext& gl, const std::function<void()>& job);

private:
    void threadedDraw(GLContext& gl, const std::function<void()>& frame);

    mutable std::mutex m_lock;
    std::condition_variable m_changed;
    bool m_isWoken = false;
    bool m_pauseThreadedDraw = false;
    bool m_endThreadedDraw = false;
    const std::function<void()>* m_job = nullptr;
    std::thread m_thread;
};
