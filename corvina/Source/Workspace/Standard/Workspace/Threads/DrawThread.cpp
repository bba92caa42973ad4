/*
 * Owns the thread that draws frames, and runs jobs that need the GL context. Jobs go to that
 * thread while it runs; otherwise the caller makes the context current for the job. The flags and
 * the queue are guarded by m_lock.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Threads/DrawThread.h"

#include <utility>

#include "corvina/Source/Workspace/Standard/Workspace/Threads/StageThreadPriority.h"
#include "platform/ui/GLContext.h"

namespace {

thread_local const GLContext* contextOfThisThread = nullptr;

class CurrentContext {
public:
    explicit CurrentContext(GLContext& gl) : m_gl(gl)
    {
        gl.makeCurrent();
        contextOfThisThread = &gl;
    }
    ~CurrentContext()
    {
        contextOfThisThread = nullptr;
        m_gl.doneCurrent();
    }

private:
    GLContext& m_gl;
};

}  // namespace

void DrawThread::start(GLContext& gl, std::function<void()> frame)
{
    // A context can be current on only one thread at a time, so the caller gives it up first.
    gl.doneCurrent();
    m_thread = std::thread([this, &gl, frame = std::move(frame)] { threadedDraw(gl, frame); });
}

void DrawThread::stop()
{
    if (!isRunning())
        return;
    {
        const std::lock_guard lock(m_lock);
        m_endThreadedDraw = true;
    }
    m_changed.notify_all();
    m_thread.join();
    // Jobs that never ran are destroyed, and their futures report a broken promise.
    m_jobs.clear();
}

void DrawThread::wake()
{
    const std::lock_guard lock(m_lock);
    m_isWoken = true;
    m_changed.notify_all();
}

void DrawThread::setPaused(bool isPaused)
{
    const std::lock_guard lock(m_lock);
    m_pauseThreadedDraw = isPaused;
    m_changed.notify_all();
}

bool DrawThread::isPaused() const
{
    const std::lock_guard lock(m_lock);
    return m_pauseThreadedDraw;
}

std::future<void> DrawThread::run(GLContext& gl, std::function<void()> job)
{
    std::packaged_task<void()> task(std::move(job));
    auto done = task.get_future();
    // Already on the context's thread: queueing would block forever if the caller waited for the
    // result.
    if (contextOfThisThread == &gl) {
        task();
    } else if (!isRunning()) {
        const CurrentContext current(gl);
        task();
    } else {
        const std::lock_guard lock(m_lock);
        m_jobs.push_back(std::move(task));
        m_changed.notify_all();
    }
    return done;
}

void DrawThread::threadedDraw(GLContext& gl, const std::function<void()>& frame)
{
    becomeStageThread("stage draw");
    const CurrentContext current(gl);
    lowerRendererThreads();
    // A pause holds back frames only; jobs still run.
    const auto hasWork = [this] { return m_endThreadedDraw || !m_jobs.empty() || (m_isWoken && !m_pauseThreadedDraw); };
    while (true) {
        std::unique_lock lock(m_lock);
        m_changed.wait(lock, hasWork);
        if (m_endThreadedDraw)
            return;
        if (m_jobs.empty()) {
            // Cleared before drawing, so that a wake() during the frame brings another one.
            // Waiting jobs come before frames.
            m_isWoken = false;
            lock.unlock();
            frame();
        } else {
            auto job = std::move(m_jobs.front());
            m_jobs.pop_front();
            lock.unlock();
            job();
        }
    }
}
