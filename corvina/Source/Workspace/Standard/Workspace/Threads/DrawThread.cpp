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

void DrawThread::run(GLContext& gl, const std::function<void()>& job)
{
    if (contextOfThisThread == &gl)
        return job();
    if (!isRunning()) {
        const CurrentContext current(gl);
        return job();
    }
    std::unique_lock lock(m_lock);
    m_job = &job;
    m_changed.notify_all();
    m_changed.wait(lock, [this] { return !m_job; });
}

void DrawThread::threadedDraw(GLContext& gl, const std::function<void()>& frame)
{
    becomeStageThread("stage draw");
    const CurrentContext current(gl);
    std::unique_lock lock(m_lock);
    while (true) {
        m_changed.wait(lock, [this] { return m_endThreadedDraw || m_job || (m_isWoken && !m_pauseThreadedDraw); });
        if (m_endThreadedDraw)
            return;
        const auto* job = m_job;
        if (!job)
            m_isWoken = false;
        lock.unlock();
        job ? (*job)() : frame();
        lock.lock();
        if (job) {
            m_job = nullptr;
            m_changed.notify_all();
        }
    }
}
