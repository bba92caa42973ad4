/*
 * Fades a stored picture over the running frames. Each call of drawFade() first turns a pending
 * request into a running fade through begin(), which keeps its own copy of the screen's
 * parameters, then converts the elapsed time into one blend factor for the whole quad. The texture
 * from fullScreenTex() must exist by then, or the fade runs its time without drawing.
 */
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsFullScreenFade.h"

#include <numbers>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"

using namespace drawing;

unsigned WsFullScreenFade::fullScreenTex(GLContext& gl)
{
    if (m_fullScreenTex == 0)
        gl.glGenTextures(1, &m_fullScreenTex);
    return m_fullScreenTex;
}

void WsFullScreenFade::begin(GLContext& gl, WsGLRenderer& renderer, const Screen& screen, Clock::time_point now)
{
    // Set before the request is cleared, so that isDue() does not find both flags false in
    // between.
    m_inDrawOverlayScreenMode = true;
    m_beginDrawOverlayScreenMode = false;
    m_transitionStart = now;
    m_screen = screen;
    renderer.transitionMatrix = screen.projection;
    if (m_quadBuffer == 0)
        gl.glGenBuffers(1, &m_quadBuffer);
    upload(gl, m_quadBuffer, wholeStage(screen.glViewSize, screen.fullScreenSize));
}

void WsFullScreenFade::drawFade(GLContext& gl, WsGLRenderer& renderer, const Screen& screen, Clock::time_point now)
{
    if (m_beginDrawOverlayScreenMode)
        begin(gl, renderer, screen, now);
    if (!m_inDrawOverlayScreenMode)
        return;
    const float progress = std::clamp(std::chrono::duration<float>(now - m_transitionStart) / duration, 0.F, 1.F);
    m_inDrawOverlayScreenMode = progress < 1;
    renderer.needsDraw |= progress < 1;
    if (m_screen.fullScreenSize.isEmpty() || m_fullScreenTex == 0)
        return;

    // Half a cosine wave, slow at both ends: progress 0 gives 1, 0.25 gives about 0.85, 0.5 gives
    // 0.5 and 1 gives 0.
    const float fadingOut = (1 + std::cos(std::numbers::pi_v<float> * progress)) / 2;
    const Blending crossFade(gl, GL_CONSTANT_ALPHA, GL_ONE_MINUS_CONSTANT_ALPHA);
    gl.glBlendColor(1, 1, 1, m_screen.animEnterFullScreen ? fadingOut : 1 - fadingOut);
    useProgram(gl, renderer.shaders.TextureRect);
    WsGLRenderer::loadProjection(gl, renderer.transitionMatrix);
    loadMatrix(gl, renderer.modelViewMatrix);
    gl.glBindTexture(GL_TEXTURE_RECTANGLE, m_fullScreenTex);
    WsGLDrawQuad(gl, m_quadBuffer);
    renderer.resetProjectionMatrix(gl);
}

void WsFullScreenFade::freeInContextObj(GLContext& gl)
{
    gl.glDeleteTextures(1, &m_fullScreenTex);
    gl.glDeleteBuffers(1, &m_quadBuffer);
    m_fullScreenTex = m_quadBuffer = 0;
}
