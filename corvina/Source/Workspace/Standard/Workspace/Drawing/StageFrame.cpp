/*
 * Draws the stage with one GL context, either into its window or into an image. Both ways first
 * run the queued render commands, then clear and call drawDisableHelperVisuals(), which paints the
 * background, the controls or the HUD, and the marks on top. Only window frames get the overlays
 * and the fade, and they are skipped if nothing has changed and none is due or forced. Quads that
 * depend on a size are uploaded at the next drawing after a resize. GL objects are handed to the
 * dealloc helper, which frees them in the context.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/StageFrame.h"

#include <QSurfaceFormat>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLCapture.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsCamera.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsOverlays.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/ui/GLContext.h"

namespace {

// The rectangle, with texture coordinates from (0, 0) to `texture`.
WsQuad quadOf(const QRectF& rect, const QSizeF& texture = {0, 0})
{
    // Each vertex is x, y, s, t. The corners run around the rectangle from the lower left, so the
    // same four vertices serve for the filled quad and for the line loop in drawDragSelection().
    const auto left = float(rect.x());
    const auto bottom = float(rect.y());
    const auto right = float(rect.x() + rect.width());
    const auto top = float(rect.y() + rect.height());
    const auto s = float(texture.width());
    const auto t = float(texture.height());
    return {{{left, bottom, 0, 0}, {right, bottom, s, 0}, {right, top, s, t}, {left, top, 0, t}}};
}

}  // namespace

StageFrame::StageFrame(WsStandardWorkspace& workspace)
    : m_workspace(workspace),
      m_gl(workspace.cgl_ctx()),
      m_glRenderer(workspace),
      m_overlays(std::make_shared<WsOverlays>(m_gl, workspace.contextKey(), workspace.trueViewSize())),
      m_bgTex(WsGLTexture::textureForName("Background.png", GL_TEXTURE_2D, m_gl, workspace.contextKey())),
      m_closeTex(WsGLTexture::textureForName("closebox.png", GL_TEXTURE_RECTANGLE, m_gl, workspace.contextKey()))
{
    for (auto* buffer : {&m_bgVBO, &m_closeVBO})
        m_gl.glGenBuffers(1, buffer);
    // A picture in the concert can share one of these textures, so register as a user of them.
    for (const auto& texture : {m_bgTex, m_closeTex})
        if (texture)
            texture->addUser();
    workspace.m_threads->blurIsEnabled = m_overlays->isEnabled();
}

StageFrame::~StageFrame()
{
    // Nothing is deleted here: the helper collects the objects until freeInContextObj() is called
    // with a context.
    auto& helper = *m_workspace.glDeallocHelper();
    for (const auto buffer : {m_bgVBO, m_closeVBO, m_drawShowVBO})
        helper.addVBO(buffer);
    helper.addAndReleaseObject(std::move(m_overlays));
    helper.addAndReleaseObject(m_workspace.m_threads->fade);
    m_workspace.m_threads->fpsMeter.freeGL(helper);
    // Also takes back the addUser() of the constructor.
    helper.addReleaseAndRemoveUser(std::move(m_bgTex));
    helper.addReleaseAndRemoveUser(std::move(m_closeTex));
}

void StageFrame::setGLViewSize(const QSizeF& size)
{
    m_glViewSize = size;
    // Only marks the quads as outdated; drawDisableHelperVisuals() uploads them before it uses
    // them.
    m_regenerateAfterResize = true;
    m_overlays->setGLViewSize(m_gl, size);
}

void StageFrame::reloadBlurImages()
{
    m_overlays->reloadBlurImages(m_gl, m_workspace.trueViewSize());
    m_workspace.m_threads->blurIsEnabled = m_overlays->isEnabled();
}

void StageFrame::processRenderCommands()
{
    while (const auto command = m_workspace.m_threads->drawQueue.take())
        m_glRenderer.processRenderCommand(*command);
}

void StageFrame::drawFromResize(bool isForced)
{
    auto& threads = *m_workspace.m_threads;
    auto& renderer = m_glRenderer;
    // Taking the mark in one step means that a frame which falls due during the drawing sets it
    // again, and is drawn by the next call.
    isForced |= threads.isFrameDue.exchange(false);
    if (QWindow* window = threads.window; window != m_gl.window())
        m_gl.setWindow(window);
    // Commands run before the test below, because they can change what it looks at.
    processRenderCommands();
    if (m_gl.window() && (renderer.sceneChanged || renderer.needsDraw || isForced)) {
        // The flags are cleared before the drawing, not after it, so that a request made while
        // drawing, as drawFade() makes one, is still there for the test at the end.
        const bool sceneChanged = std::exchange(renderer.sceneChanged, false);
        renderer.needsDraw = false;
        renderer.dirtyRect = {};
        renderer.resetViewport(m_gl);
        m_gl.glScissor(0, 0, renderer.viewport.width, renderer.viewport.height);
        clear();
        drawDisableHelperVisuals(false, m_workspace.showingHUD());
        drawOverlays(sceneChanged);
        if (m_workspace.inDrawOverlayScreenMode())
            drawFade();
        m_gl.flushBuffer();
        ++threads.frameCount;
        // Something drawn wants another frame, so the thread must not sleep until the next outside
        // event.
        if (renderer.needsDraw)
            threads.drawThread.wake();
    }
    // Runs even if no frame was drawn, so that released objects do not pile up while the stage is
    // still.
    m_workspace.glDeallocHelper()->freeInContextObj(m_gl);
}

QImage StageFrame::snapshot(const QSize& size, bool showsHUD)
{
    processRenderCommands();
    WsGLCapture capture(m_gl, size, m_gl.format().samples());
    if (!capture.isValid())
        return {};
    auto& threads = *m_workspace.m_threads;
    // Set aside after the commands have run, so it includes what they asked for. It is added again
    // below.
    const bool neededDraw = std::exchange(m_glRenderer.needsDraw, false);
    // Marks this thread for the length of the drawing; the default id, which stands for no thread,
    // ends that. A return added in between would have to reset it and the projection too.
    threads.overrideGridDraw = std::this_thread::get_id();
    WsGLRenderer::loadProjection(m_gl, m_glRenderer.fullProjectionMatrix);
    clear();
    drawDisableHelperVisuals(true, showsHUD);
    threads.overrideGridDraw = std::thread::id();
    m_glRenderer.resetProjectionMatrix(m_gl);

    // The snapshot has run commands whose result the window does not show yet.
    m_glRenderer.needsDraw |= neededDraw;
    threads.drawThread.wake();
    return capture.image();
}

void StageFrame::clear() { m_gl.glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT); }

void StageFrame::drawDisableHelperVisuals(bool noHelpers, bool showsHUD)
{
    const auto mode = m_workspace.viewState()->windowMode();
    const bool isOverlayMode = mode == WsWindowMode::FullScreen || m_workspace.inDrawOverlayScreenMode();
    // Has to come before the background, whose quad it uploads.
    if (m_regenerateAfterResize)
        regenerateAfterResize();
    drawBackground(mode == WsWindowMode::Layout);

    // An overlay screen is drawn as full screen although the window mode is another.
    // drawOverlays() reads this value too, so it has to come after this method in a frame.
    m_glRenderer.renderMode = isOverlayMode ? WsWindowMode::FullScreen : mode;
    m_glRenderer.drawsHelperVisuals = !noHelpers;
    m_glRenderer.learnModeOutline = m_workspace.learnModeEnabled();
    // Depth counts only among the controls. The background and the marks are layered by the order
    // in which they are drawn.
    m_gl.glEnable(GL_DEPTH_TEST);
    if (showsHUD)
        m_workspace.ldHUD().drawInContext(m_gl, m_glRenderer);
    else
        m_glRenderer.draw(m_gl);
    m_gl.glDisable(GL_DEPTH_TEST);

    if (!noHelpers && !showsHUD)
        drawDragSelection();
    if (!noHelpers && isOverlayMode)
        drawCloseBox();
    if (WsStandardWorkspace::showsFPSMeter())
        drawFPSMeter();
}

void StageFrame::drawOverlays(bool sceneChanged)
{
    if (!m_workspace.blurIsEnabled() || m_workspace.showingHUD())
        return;
    m_overlays->drawOverlays(m_gl, m_glRenderer,
        {.sceneChanged = sceneChanged,
            .isEditView = m_glRenderer.renderMode == WsWindowMode::Edit,
            .isPaused = m_workspace.isDrawingPaused()});
}

// Full screen uses the same window, and nobody takes a picture of the screen for it, so the fade has nothing to blend.
void StageFrame::drawFade()
{
    const WsCamera camera {m_glViewSize, m_workspace.viewState()->depth()};
    m_workspace.m_threads->fade->drawFade(m_gl, m_glRenderer,
        {.fullScreenSize = {0, 0},
            .glViewSize = m_glViewSize,
            .projection = camera.projection(m_workspace.m_projection->read().percentRect)});
    // Also after its last frame, which was still drawn as in full screen.
    m_glRenderer.needsDraw = true;
}

void StageFrame::regenerateAfterResize()
{
    m_regenerateAfterResize = false;
    // A view 1000 wide and a picture 250 wide give 4 repeats across the quad's width of 2000, and
    // one over its height.
    const qreal repeats = m_bgTex ? m_glViewSize.width() / m_bgTex->size().width() : 1;
    WsGLUploadQuads(m_gl, m_bgVBO, quadOf({{0, 0}, m_glViewSize * 2}, {repeats, 1}), GL_STATIC_DRAW);

    // A rectangle texture is addressed in pixels, not from 0 to 1, so the size of the picture is
    // also its far texture corner. Without the picture the quad is empty.
    const auto picture = m_closeTex ? m_closeTex->size() : QSizeF(0, 0);
    const auto box = picture * WsViewState::pixelRatio();
    // y counts from the bottom, so a box 50 high on a screen 900 high starts at 850 and touches
    // the top left corner.
    const QPointF corner(0, WsViewState::screenSize().height() - box.height());
    WsGLUploadQuads(m_gl, m_closeVBO, quadOf({corner, box}, picture), GL_STATIC_DRAW);
}

void StageFrame::drawBackground(bool isFlat)
{
    const auto& shaders = m_glRenderer.shaders;
    // The plain grey also stands in for a background picture that could not be had.
    if (isFlat || !m_bgTex) {
        constexpr float grey = 16.0F / 255;
        m_gl.glUseProgram(shaders.PureColor.program);
        m_gl.glUniform4f(shaders.PureColor.color, grey, grey, grey, 1);
    } else {
        m_gl.glUseProgram(shaders.PureTexture.program);
        m_gl.glUniform1i(shaders.PureTexture.colorTex, 0);
        m_bgTex->bindTextureInContextObj(m_gl);
    }
    m_gl.glLoadMatrixf(m_glRenderer.modelViewMatrix.data());
    WsGLDrawQuad(m_gl, m_bgVBO);
}

void StageFrame::drawDragSelection()
{
    // Held only for the copy, so that whoever moves the band does not wait for the drawing.
    std::unique_lock lock(m_workspace.m_dragging->dragShowRectLock);
    const auto band = m_workspace.m_dragging->dragShowRect;
    lock.unlock();
    if (!band)
        return;

    const auto& shader = m_glRenderer.shaders.PureColor;
    m_gl.glUseProgram(shader.program);
    m_gl.glLoadMatrixf(m_glRenderer.modelViewMatrix.data());
    // Made with the first band, and 0 until then.
    if (m_drawShowVBO == 0)
        m_gl.glGenBuffers(1, &m_drawShowVBO);
    // A drag to the left or downwards gives a negative width or height, which normalized() turns
    // around.
    WsGLUploadQuads(m_gl, m_drawShowVBO, quadOf(band->normalized()), GL_STREAM_DRAW);
    // Adds light instead of covering: white at 0.05 raises each channel by 0.05, so the controls
    // under the band stay visible.
    m_gl.glBlendFunc(GL_SRC_ALPHA, GL_ONE);
    m_gl.glUniform4f(shader.color, 1, 1, 1, 0.05F);
    WsGLDrawQuad(m_gl, m_drawShowVBO);
    m_gl.glLineWidth(1);
    m_gl.glUniform4f(shader.color, 1, 1, 1, 0.75F);
    // Uses the vertices that WsGLDrawQuad() has just set up, so no other quad may be drawn in
    // between.
    m_gl.glDrawArrays(GL_LINE_LOOP, 0, 4);
    // Puts back the blending for premultiplied colours, or what is drawn next would be added too.
    m_gl.glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
}

// It has one picture, pressed or not.
void StageFrame::drawCloseBox()
{
    if (!m_closeTex)
        return;
    useTextureRect();
    m_closeTex->bindTextureInContextObj(m_gl);
    // The box has its own projection and no model view, so the zoom and scroll of the stage do not
    // move it. Only the projection is put back afterwards; the model view stays the identity, and
    // drawFPSMeter() loads its own.
    WsGLRenderer::loadProjection(m_gl, m_glRenderer.orthoMatrix);
    m_gl.glLoadIdentity();
    WsGLDrawQuad(m_gl, m_closeVBO);
    m_glRenderer.resetProjectionMatrix(m_gl);
}

void StageFrame::drawFPSMeter()
{
    useTextureRect();
    m_gl.glLoadMatrixf(m_glRenderer.modelViewMatrix.data());
    m_workspace.m_threads->fpsMeter.draw(m_gl);
}

void StageFrame::useTextureRect()
{
    // The uniform goes to the program in use, so the program has to be set first. 0 is the texture
    // unit.
    m_gl.glUseProgram(m_glRenderer.shaders.TextureRect.program);
    m_gl.glUniform1i(m_glRenderer.shaders.TextureRect.colorTex, 0);
}
