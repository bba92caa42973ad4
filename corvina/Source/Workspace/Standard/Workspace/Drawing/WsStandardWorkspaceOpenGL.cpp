/*
 * Manages the life of the stage's OpenGL context and sends the work that needs it to the draw
 * thread. setOpenGLContext comes first, then initGL, and teardownGL ends it. In between, the
 * didInitGL flag tells the drawing methods whether they may use the context. The StageFrame is
 * made when first asked for, and it goes before the context does. Snapshots come back through a
 * future, so that the caller decides when to wait.
 */
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/StageFrame.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

// Takes ownership of the context. A null context, a second one, or one for a stage that has been
// torn down is refused.
void WsStandardWorkspace::setOpenGLContext(std::unique_ptr<GLContext> context)
{
    if (!satisfied(context && !m_openGLContext && !m_didTeardown, "the stage has no context yet"))
        return;
    determineGraphicsLevel();
    m_openGLContext = std::move(context);
    setContextSettings();
}

// Vertical sync is set with the window's format: see WsStageView.
void WsStandardWorkspace::setContextSettings()
{
    runOnDrawThread([this] {
        cgl_ctx().glEnableClientState(GL_VERTEX_ARRAY);
        cgl_ctx().glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    });
    m_threads->updateTrackingRects = true;
    setNeedsCalculate();
}

void WsStandardWorkspace::initGL()
{
    if (!satisfied(m_openGLContext && !m_threads->didInitGL, "the stage has a context that is not set up yet"))
        return;
    m_threads->didInitGL = true;
    // The queue learns of its renderer before queueViewGeometry puts the first viewport and
    // matrices into it.
    m_threads->drawQueue.setHasRenderer(true);
    queueViewGeometry();
}

// Made on first use, so that the draw thread compiles the shaders and not the main thread.
StageFrame& WsStandardWorkspace::frame()
{
    if (!m_frame) {
        WsGLSetRestingState(cgl_ctx());
        m_frame = std::make_unique<StageFrame>(*this);
        invalidateDrawing();  // it is known only now whether controls can glow
    }
    return *m_frame;
}

void WsStandardWorkspace::teardownGL()
{
    // Cleared first, so that drawFromResize, startSnapshot and reloadBlurImages start no new work
    // during the teardown.
    m_threads->didInitGL = false;
    m_threads->drawQueue.setHasRenderer(false);
    runOnDrawThread([this] {
        cgl_ctx().setWindow(nullptr);
        if (m_frame)
            m_frame->processRenderCommands();
        // Drops what is still queued, which is everything if no frame was ever made.
        while (m_threads->drawQueue.take()) {}
        // The frame's destructor hands its names to the helper, so it must run before
        // freeAllInContextObj, or they would be left out.
        m_frame.reset();
        m_glDeallocHelper->addObjectsFromSet(WsGLAllocHelper::allObjectsForKey(m_contextKey));
        m_glDeallocHelper->freeAllInContextObj(cgl_ctx());
    });
    WsGLAllocHelper::removeContextWithKey(m_contextKey);
    // Without a context there is nothing to free the names in, so the list is dropped.
    if (!m_openGLContext)
        m_glDeallocHelper->discard();
    m_openGLContext.reset();
}

void WsStandardWorkspace::setWindow(QWindow* window)
{
    m_threads->window = window;  // for the next frame
    // A new window can wait for the next frame, but an old one is let go at once, since its owner
    // may be about to destroy it.
    if (!window)
        runOnDrawThread([this] { cgl_ctx().setWindow(nullptr); });
}

void WsStandardWorkspace::drawFromResize(bool isForced)
{
    // The lambda holds isForced by reference, so this needs runOnDrawThread to return only after
    // the lambda has run.
    if (m_threads->didInitGL)
        runOnDrawThread([&] { frame().drawFromResize(isForced); });
}

QImage WsStandardWorkspace::snapshot(TunerInSnapshot tuner)
{
    return startSnapshot(tuner, std::chrono::hours(1)).get();
}

std::future<QImage> WsStandardWorkspace::startSnapshot(TunerInSnapshot tuner, std::chrono::seconds timeout)
{
    // The picture keeps the view's proportions inside the window's bounds. A view of 1600 x 900 in
    // bounds of 1000 x 1000 gives 1000 x 562.5, and the casts make that 1000 x 562.
    const auto fitting = trueViewSize().scaled(viewBoundsRect().size(), Qt::KeepAspectRatio);
    const QSize size(int(fitting.width()), int(fitting.height()));
    // Shared with the draw thread, which may still write the image after the waiting side has
    // timed out and gone.
    const auto image = std::make_shared<QImage>();
    std::future<void> drawn;
    if (m_openGLContext && m_threads->didInitGL && !size.isEmpty())
        drawn = m_threads->drawThread.run(*m_openGLContext, [this, image, size, tuner] {
            *image = frame().snapshot(size, showingHUD() && tuner == TunerInSnapshot::Shown);
        });
    // Deferred, so the timeout starts to count when the caller calls get, and the waiting happens
    // on that thread. Calling wait_for on the returned future reports it as deferred and does not
    // tell whether the image is drawn.
    return std::async(std::launch::deferred, [image, drawn = std::move(drawn), timeout] {
        const bool isDrawn = drawn.valid() && drawn.wait_for(timeout) == std::future_status::ready;
        return isDrawn ? *image : QImage();  // if the stage closes before, there is no image either
    });
}

void WsStandardWorkspace::reloadBlurImages()
{
    if (m_threads->didInitGL)
        runOnDrawThread([this] { frame().reloadBlurImages(); });
    setPercentRect({0, 0, 1, 1});
    setGlowNeedsRender();
}

QSizeF WsStandardWorkspace::maxViewportDims()
{
    // One pair serves all stages, and the context is asked only while the width is still 0.
    static GLint dimensions[2] = {};
    if (dimensions[0] == 0)
        runOnDrawThread([this] { cgl_ctx().glGetIntegerv(GL_MAX_VIEWPORT_DIMS, dimensions); });
    return QSizeF(dimensions[0], dimensions[1]);
}

bool WsStandardWorkspace::blurIsEnabled() const { return m_threads->blurIsEnabled; }

bool WsStandardWorkspace::glowIsEnabled() const { return blurIsEnabled(); }

int WsStandardWorkspace::frameCount() const { return m_threads->frameCount; }

QString WsStandardWorkspace::meshPathInCurrentThemeForKey(const QString& key) const
{
    return m_workspaceManager->themeEngine()->meshPathInCurrentThemeForKey(key);
}

WsGLRenderer& WsStandardWorkspace::glRenderer() { return frame().glRenderer(); }

// Needs a frame that frame() has already made; unlike glRenderer, this does not make one.
void WsStandardWorkspace::setGLViewSize(const QSizeF& size) { m_frame->setGLViewSize(size); }
