/*
 * Draws a knob's textured body and unlit lights under one program, then its pointer and lit lights
 * in plain colour under another. Dimmed knobs are drawn completely during the first step, all
 * their lights included. The glow pass repeats the lit parts with a different colour, and round
 * knobs get their gloss after all else.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderCHKnob.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTCHKnob.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"

using namespace drawing;

namespace {

constexpr float unlitBrightness = 0.825F;

}  // namespace

WsRenderCHKnob::WsRenderCHKnob(
    WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh, const QSizeF& textureSize)
    : WsRenderItem(workspace, mesh)
{
    m_drawsGlow = true;
    createObjects({"Knob", "KnobBase", "MainLight"});
    // Light numbers in the clones are indexes into lightNames(), so the order of the names
    // matters.
    createObjects(lightNames());
    createTextureSet(workspace, textureSize);
}

void WsRenderCHKnob::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    const auto& body = useProgram(gl, renderer.shaders.LNormTexSpec);
    // Has to run while LNormTexSpec is in use, since drawDimmedItems() sets the brightness without
    // selecting a program.
    if (hasDimmedItems())
        drawDimmedItems(gl, renderer);
    for (const auto& knob : normalItems<WsRTCHKnob>()) {
        gl.glUniform1f(body.brightness, knob.brightness);
        draw(gl, knob.knobMatrix, {"Knob"});
        // KnobBase is drawn after Knob so that baseMatrix is the current matrix for drawLights(),
        // which loads none itself.
        draw(gl, knob.baseMatrix, {"KnobBase"});
        gl.glUniform1f(body.brightness, unlitBrightness);
        drawLights(gl, knob.unlitLights, lightNames());
    }

    useProgram(gl, renderer.shaders.PureColor);
    for (const auto& knob : normalItems<WsRTCHKnob>())
        drawLitParts(gl, renderer, knob, knob.objectColor);
}

void WsRenderCHKnob::drawDimmedItems(GLContext& gl, WsGLRenderer& renderer)
{
    const auto& body = renderer.shaders.LNormTexSpec;
    {
        // Fills in the depth of the dimmed knobs before any colour, so that blending does not let
        // their hidden parts show through. The inner block ends this state before the colours are
        // drawn.
        const DepthOnly depthOnly(gl);
        for (const auto& knob : dimmedItems<WsRTCHKnob>()) {
            draw(gl, knob.knobMatrix, {"MainLight", "Knob"});
            draw(gl, knob.baseMatrix, {"KnobBase"});
        }
    }
    // Dimmed knobs show every light alike, lit or not, because drawItems() calls drawLitParts()
    // for normal knobs only.
    const auto allLights = WsLightSet::range(0, lightCount());
    const WsDimmedBlending dimmed(gl, renderer);
    for (const auto& knob : dimmedItems<WsRTCHKnob>()) {
        gl.glUniform1f(body.brightness, knob.brightness);
        draw(gl, knob.knobMatrix, {"Knob", "MainLight"});
        gl.glUniform1f(body.brightness, unlitBrightness);
        draw(gl, knob.baseMatrix, {"KnobBase"});
        drawLights(gl, allLights, lightNames());
    }
}

void WsRenderCHKnob::drawLitParts(GLContext& gl, WsGLRenderer& renderer, const WsRTCHKnob& knob, const glColor& color)
{
    setPureColor(gl, renderer, color);
    draw(gl, knob.knobMatrix, {"MainLight"});
    // The pointer was drawn with knobMatrix, but the lights stay with the base and must not turn
    // with the cap.
    loadMatrix(gl, knob.baseMatrix);
    drawLights(gl, knob.litLights, lightNames());
}

void WsRenderCHKnob::drawGlowItems(GLContext& gl, WsGLRenderer& renderer)
{
    // Takes all items, so dimmed knobs glow as well.
    for (const auto& knob : glItems().rtItems<WsRTCHKnob>())
        drawLitParts(gl, renderer, knob, knob.lightColor);
}

void WsRenderCHKnob::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& knob : selectedItems<WsRTCHKnob>())
        draw(gl, knob.baseMatrix, {"KnobBase"});
}

WsRenderRegularKnob::WsRenderRegularKnob(
    WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh, const QSizeF& textureSize)
    : WsRenderCHKnob(workspace, mesh, textureSize)
{
    // Without a mesh the texture stays null, and drawItems() then leaves out the gloss.
    if (m_mesh)
        m_specialTexture = m_mesh->textureForKeyAndSizeInContext("Special", {256, 256}, workspace.cgl_ctx());
    createObjects({"Gloss"});
}

void WsRenderRegularKnob::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    WsRenderCHKnob::drawItems(gl, renderer);
    if (!m_specialTexture)
        return;
    // The gloss lies over the finished knob whatever its depth, which is why it has to be drawn
    // last.
    const Disabled onTop(gl, GL_DEPTH_TEST);
    useProgram(gl, renderer.shaders.LSpecialTex, 1);
    m_specialTexture->bindTextureInContextObj(gl);
    for (const auto& knob : glItems().rtItems<WsRTCHKnob>())
        draw(gl, knob.baseMatrix, {"Gloss"});
}
