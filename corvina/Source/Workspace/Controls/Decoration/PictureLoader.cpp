/*
 * Decodes a control's picture on a thread pool and hands the texture back through a job that both
 * threads share. textureForData() starts a job for new data and, when it is called again with the
 * same data, returns what the job has produced. The job asks the control to recalculate when it is
 * done, which leads to that second call.
 */
#include "corvina/Source/Workspace/Controls/Decoration/PictureLoader.h"

#include <QThreadPool>
#include <mutex>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

struct PictureLoader::Job {
    void run(WsGLContextKey key)
    {
        std::unique_lock guard(lock);
        if (!control)
            return;
        // The lock is released while decoding, so that cancel() and textureForData() need not wait
        // for a large picture.
        guard.unlock();
        auto decoded = WsGLTexture::delayedLoadTextureForDataWithKey(data, key);
        guard.lock();
        texture = std::move(decoded);
        // Called under the lock, so cancel() cannot return in the middle of this call. The texture
        // is stored first, so the recalculation finds it.
        if (control)
            control->setNeedsCalculate();
    }

    const QByteArray data;
    WsPluginFactory* control;  // null after cancel()
    std::optional<Texture> texture {};
    std::mutex lock {};  // for `control` and `texture`
};

std::optional<PictureLoader::Texture> PictureLoader::textureForData(const QByteArray& data)
{
    if (m_job && m_job->data.isSharedWith(data)) {
        const std::lock_guard guard(m_job->lock);
        return m_job->texture;
    }
    cancel();
    if (data.isEmpty())
        return Texture();
    m_job.reset(new Job {data, &m_control});
    // The lambda shares ownership of the job, which therefore outlives cancel() until the worker
    // has finished with it.
    picturePool().start([job = m_job, key = m_control.standardWorkspace()->contextKey()] { job->run(key); });
    return std::nullopt;
}

void PictureLoader::cancel()
{
    if (const auto job = std::exchange(m_job, nullptr)) {
        const std::lock_guard guard(job->lock);
        job->control = nullptr;
    }
}
