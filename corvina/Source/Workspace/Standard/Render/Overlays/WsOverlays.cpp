/*
 * Renders the glow and the selection halo into textures 256 pixels high and adds them to the
 * frame. The constructor picks a setup and builds the textures; setGLViewSize() then uploads the
 * one quad that serves both for blurring and for the final drawing. drawOverlays() collects the
 * stale flags, has renderLayers() redraw and blur just the layers that are due, and lays the
 * results over the frame where the stencil allows it. A failed setup leaves Setup::None, which
 * turns drawing into a no-op.
 */
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsOverlays.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLShaderUtility.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"
#include "platform/base/Log.h"

using namespace drawing;

namespace {

constexpr int glowHeight = 256;

// Scope guard: restores the framebuffer that was bound. During a snapshot it is not the window's.
class FramebufferKeeper : Guard {
public:
    explicit FramebufferKeeper(GLContext& gl) : Guard(gl) { gl.glGetIntegerv(GL_FRAMEBUFFER_BINDING, &m_bound); }
    ~FramebufferKeeper() { m_gl.glBindFramebuffer(GL_FRAMEBUFFER, GLuint(m_bound)); }

private:
    GLint m_bound = 0;
};

GLuint newRectangleTexture(GLContext& gl, const QSize& size, GLint internalFormat, GLenum format, GLenum type)
{
    // Without pixel data the storage is undefined, so a layer must be cleared or fully overwritten
    // before it is read.
    GLuint name = 0;
    gl.glGenTextures(1, &name);
    gl.glBindTexture(GL_TEXTURE_RECTANGLE, name);
    gl.glTexImage2D(GL_TEXTURE_RECTANGLE, 0, internalFormat, size.width(), size.height(), 0, format, type, nullptr);
    gl.glBindTexture(GL_TEXTURE_RECTANGLE, 0);
    return name;
}

void attach(GLContext& gl, GLenum attachment, GLuint texture)
{
    gl.glFramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_RECTANGLE, texture, 0);
}

bool hasThreeDrawBuffers(GLContext& gl)
{
    // Stays 0 without the extension, which then counts as too few buffers.
    GLint count = 0;
    if (WsGLHasExtension(gl, "GL_ARB_draw_buffers"))
        gl.glGetIntegerv(GL_MAX_DRAW_BUFFERS, &count);
    return count > 2;
}

GLuint blurProgram(GLContext& gl, WsGLContextKey key, const QString& name)
{
    const GLuint program =
        WsGLShaderUtility::shaderUtilityForCGLContextObjWithKey(gl, key)->programForVertProgramNameAndFragProgramName(
            "Texture", name);
    // The sampler is a uniform of the program and keeps its value, so it is set once here, to
    // texture unit 0. The program must be in use for that.
    if (program != 0) {
        gl.glUseProgram(program);
        gl.glUniform1i(gl.glGetUniformLocation(program, "incoming"), 0);
    }
    return program;
}

}  // namespace

QSize WsOverlays::glowSize(const QSizeF& viewSize)
{
    // The width follows the view's proportions: 1600 by 900 gives 256 * 1600 / 900, cut to 455. An
    // empty view gives a square, which also avoids a division by zero, and the bounds keep the
    // width between 1 and the largest texture size.
    const double width = viewSize.isEmpty() ? glowHeight : glowHeight * viewSize.width() / viewSize.height();
    return {int(std::min(std::max(1.0, width), double(WsMaxTextureSize()))), glowHeight};
}

// ---- Buffers -------------------------------------------------------------------------------------------------------

WsOverlays::WsOverlays(GLContext& gl, WsGLContextKey key, const QSizeF& viewSize, Setup best)
    : m_glowSize(glowSize(viewSize)),
      m_blurPong {GL_COLOR_ATTACHMENT0},
      m_glow {GL_COLOR_ATTACHMENT1},
      m_selection {GL_COLOR_ATTACHMENT2}
{
    if (best == Setup::None || !WsEnableGraphicsFeature(WsGraphicsFeature::Overlays) || !WsGLSupportsShaders(gl)
        || !WsGLHasExtension(gl, "GL_EXT_framebuffer_object"))
        return;
    // If the first setup is not wanted, not supported or incomplete, the second is tried.
    // setupBlurImage() frees what an earlier attempt left.
    const bool hasBuffers = (best == Setup::DrawBuffers && hasThreeDrawBuffers(gl) && setupBlurImage(gl, best))
        || setupBlurImage(gl, Setup::MultiFBO);
    if (!hasBuffers) {
        logText("No blur created.");
        return;
    }
    m_horizGlowProgram = blurProgram(gl, key, "HorizGlow");
    m_vertGlowProgram = blurProgram(gl, key, "VertGlow");
}

void WsOverlays::reloadBlurImages(GLContext& gl, const QSizeF& viewSize)
{
    m_glowSize = glowSize(viewSize);
    // The setup is passed by value, because freeBlurImages() resets m_setup before the new buffers
    // are built.
    if (isEnabled() && !setupBlurImage(gl, m_setup))
        logText("No blur created.");
    // The quad's texture coordinates are pixels of the glow size, so it must be uploaded again.
    setGLViewSize(gl, m_glViewSize);
}

bool WsOverlays::setupBlurImage(GLContext& gl, Setup setup)
{
    freeBlurImages(gl);
    const FramebufferKeeper keeper(gl);
    gl.glGenFramebuffers(1, &m_fboBlur);
    gl.glBindFramebuffer(GL_FRAMEBUFFER, m_fboBlur);
    for (Layer* layer : {&m_blurPong, &m_glow, &m_selection}) {
        layer->texture = newRectangleTexture(gl, m_glowSize, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE);
        // With MultiFBO one colour attachment is shared, and m_blurPong occupies it for the
        // completeness check; drawInto() swaps the others in later.
        if (setup == Setup::DrawBuffers || layer == &m_blurPong)
            attach(gl, layer->attachment, layer->texture);
    }
    // The stencil buffer limits the glow of a keyboard zone to the filled part.
    if (WsGLHasExtension(gl, "GL_EXT_packed_depth_stencil")) {
        m_stencilTexture =
            newRectangleTexture(gl, m_glowSize, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8);
        attach(gl, GL_DEPTH_ATTACHMENT, m_stencilTexture);
        attach(gl, GL_STENCIL_ATTACHMENT, m_stencilTexture);
    }
    if (WsGLCheckFramebufferComplete(gl))
        m_setup = setup;
    else
        freeBlurImages(gl);
    // The new textures hold nothing usable yet, so both layers must be drawn again.
    m_glowIsStale = m_selectionIsStale = true;
    return isEnabled();
}

void WsOverlays::freeBlurImages(GLContext& gl)
{
    m_setup = Setup::None;
    if (const GLuint framebuffer = std::exchange(m_fboBlur, 0))
        gl.glDeleteFramebuffers(1, &framebuffer);
    for (GLuint* texture : {&m_blurPong.texture, &m_glow.texture, &m_selection.texture, &m_stencilTexture}) {
        gl.glDeleteTextures(1, texture);
        *texture = 0;
    }
}

void WsOverlays::setGLViewSize(GLContext& gl, const QSizeF& size)
{
    m_glViewSize = size;
    if (size.isEmpty() || !isEnabled())
        return;
    if (m_viewGlowVBO == 0)
        gl.glGenBuffers(1, &m_viewGlowVBO);
    upload(gl, m_viewGlowVBO, wholeStage(size, m_glowSize));
}

void WsOverlays::freeInContextObj(GLContext& gl)
{
    freeBlurImages(gl);
    gl.glDeleteBuffers(1, &m_viewGlowVBO);
    m_viewGlowVBO = 0;
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsOverlays::drawOverlays(GLContext& gl, WsGLRenderer& renderer, const Frame& frame)
{
    // Changes are noted before the early return, so one that arrives while nothing can be drawn is
    // not lost.
    m_glowIsStale |= std::exchange(renderer.glowChanged, false);
    m_selectionIsStale |= frame.sceneChanged;
    if (!isEnabled() || m_glViewSize.isEmpty() || renderer.viewport.width <= 0 || renderer.viewport.height <= 0)
        return;
    const bool showsSelection = frame.isEditView && renderer.hasSelection() && !frame.isPaused;
    const bool glowIsDue = std::exchange(m_glowIsStale, false);
    // The flag is cleared only while the selection shows. A change made while it is hidden
    // therefore waits until it shows again.
    const bool selectionIsDue = showsSelection && std::exchange(m_selectionIsStale, false);
    if (glowIsDue || selectionIsDue)
        renderLayers(gl, renderer, glowIsDue, selectionIsDue);

    useProgram(gl, renderer.shaders.TextureRect);
    loadMatrix(gl, renderer.modelViewMatrix);
    const Stencil covered(gl, stencil::allBits);
    const Blending adding(gl, GL_SRC_ALPHA, GL_ONE);
    covered.showOutside(stencil::noGlow);
    drawLayer(gl, m_glow);
    if (showsSelection) {
        // The halo is added at full strength, without regard to its alpha, unlike the glow before
        // it.
        gl.glBlendFunc(GL_ONE, GL_ONE);
        covered.showOutside(stencil::selected);
        drawLayer(gl, m_selection);
    }
    gl.glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void WsOverlays::renderLayers(GLContext& gl, WsGLRenderer& renderer, bool glow, bool selection)
{
    const FramebufferKeeper keeper(gl);
    // The scissor rectangle belongs to the window and would cut off parts of the much smaller
    // layers.
    const Disabled whole(gl, GL_SCISSOR_TEST);
    const Blending straightAlpha(gl, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    gl.glBindFramebuffer(GL_FRAMEBUFFER, m_fboBlur);
    gl.glViewport(0, 0, m_glowSize.width(), m_glowSize.height());
    gl.glClearColor(0, 0, 0, 0);

    WsGLRenderer::loadProjection(gl, renderer.fullProjectionMatrix);
    if (glow) {
        drawInto(gl, m_glow);
        gl.glClear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        renderer.drawGlowPass(gl);
    }
    if (selection) {
        drawInto(gl, m_selection);
        gl.glClear(GL_COLOR_BUFFER_BIT);
        renderer.drawSelectionOutlines(gl);
    }

    // The quad from wholeStage() spans twice the view size, so this projection makes it fill a
    // layer exactly: a view of 800 by 600 needs 1600 by 1200.
    const QSizeF stage = 2 * m_glViewSize;
    WsGLRenderer::loadProjection(gl, WsMatrix::ortho(0, float(stage.width()), 0, float(stage.height()), -1, 1));
    gl.glLoadIdentity();
    // The blur passes replace their target, so what m_blurPong held before does not show through
    // and it needs no clearing.
    gl.glBlendFunc(GL_ONE, GL_ZERO);
    if (glow)
        pingPongBlurTexture(gl, m_glow);
    if (selection) {
        // Blurring twice makes the halo wider.
        pingPongBlurTexture(gl, m_selection);
        pingPongBlurTexture(gl, m_selection);
    }
    // The projection and the viewport still fit the small layers; drawOverlays() needs those of
    // the frame next.
    renderer.resetProjectionMatrix(gl);
    renderer.resetViewport(gl);
}

void WsOverlays::drawInto(GLContext& gl, const Layer& layer) const
{
    // Expects m_fboBlur to be bound. One setup switches between fixed attachments, the other
    // exchanges the texture behind attachment 0.
    if (m_setup == Setup::DrawBuffers)
        gl.glDrawBuffer(layer.attachment);
    else
        attach(gl, GL_COLOR_ATTACHMENT0, layer.texture);
}

void WsOverlays::pingPongBlurTexture(GLContext& gl, const Layer& layer) const
{
    // The horizontal pass goes from the layer to m_blurPong and the vertical pass back, so no pass
    // reads the texture it writes and the result ends in the layer itself.
    drawInto(gl, m_blurPong);
    gl.glUseProgram(m_horizGlowProgram);
    drawLayer(gl, layer);

    drawInto(gl, layer);
    gl.glUseProgram(m_vertGlowProgram);
    drawLayer(gl, m_blurPong);
}

void WsOverlays::drawLayer(GLContext& gl, const Layer& layer) const
{
    gl.glBindTexture(GL_TEXTURE_RECTANGLE, layer.texture);
    WsGLDrawQuad(gl, m_viewGlowVBO);
}
