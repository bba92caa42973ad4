/*
 * Draws the bodies of pedals and foot switches with a textured program, and their lit lamps in
 * pure colour through the shared drawLitLamps, which also serves the glow. In each derived class
 * drawBody ends with a bodyMatrix draw, and drawObject then places the lamp by that matrix; with
 * the order reversed, the lamp would follow the moving part. Dimmed bodies are drawn twice, first
 * for depth alone and then blended.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderSPushButton.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSPushButton.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"

using namespace drawing;

namespace {

constexpr float brightness = 0.75F;

}  // namespace

WsRenderSPushButton::WsRenderSPushButton(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    m_drawsGlow = true;
    createObjects({"Housing", "Light"});
    createTextureSet(workspace, {1024, 1024});
}

// The member pointer lets one loop serve two passes: objectColor for the lamp itself and
// lightColor for its glow. Items that are not lit draw nothing, and dimmed ones are not left out.
void WsRenderSPushButton::drawLitLamps(GLContext& gl, WsGLRenderer& renderer, glColor WsRTMixerItem::*color) const
{
    for (const auto& button : glItems().rtItems<WsRTSPushButton>()) {
        if (button.isLit()) {
            setPureColor(gl, renderer, button.*color);
            draw(gl, button.bodyMatrix, {"Light"});
        }
    }
}

void WsRenderSPushButton::drawGlowItems(GLContext& gl, WsGLRenderer& renderer)
{
    drawLitLamps(gl, renderer, &WsRTMixerItem::lightColor);
}

// ---- The sustain pedal ---------------------------------------------------------------------------------------------

WsRenderSSustainPedal::WsRenderSSustainPedal(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderSPushButton(workspace, mesh)
{
    createObjects({"Housing Top", "Pedal"});
}

void WsRenderSSustainPedal::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    const auto drawBody = [&](const WsRTSPushButton& pedal) {
        draw(gl, pedal.partMatrix, {"Pedal"});
        draw(gl, pedal.bodyMatrix, {"Housing Top", "Housing"});
    };
    useProgram(gl, renderer.shaders.LNormTexSpec, brightness);
    // All depth is written before any blending, so that the parts of dimmed pedals do not show
    // through each other.
    for (const auto& pedal : dimmedItems<WsRTSPushButton>()) {
        const DepthOnly depthOnly(gl);
        drawBody(pedal);
    }
    for (const auto& pedal : dimmedItems<WsRTSPushButton>()) {
        const WsDimmedBlending dimmed(gl, renderer);
        drawBody(pedal);
        // A dimmed pedal gets its lamp here even when it is lit; drawLitLamps then draws that lamp
        // again in pure colour.
        drawObject(gl, "Light");
    }
    for (const auto& pedal : normalItems<WsRTSPushButton>()) {
        drawBody(pedal);
        // A normal pedal's lamp is drawn once: here if unlit, otherwise by drawLitLamps.
        if (!pedal.isLit())
            drawObject(gl, "Light");
    }

    useProgram(gl, renderer.shaders.PureColor);
    drawLitLamps(gl, renderer, &WsRTMixerItem::objectColor);
}

// The moving pedal is not part of the outline, unlike the knob of the foot switch below.
void WsRenderSSustainPedal::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& pedal : selectedItems<WsRTSPushButton>())
        draw(gl, pedal.bodyMatrix, {"Housing Top", "Housing", "Light"});
}

// ---- The foot switch -----------------------------------------------------------------------------------------------

WsRenderSStompBox::WsRenderSStompBox(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderSPushButton(workspace, mesh)
{
    createObjects({"Knob"});
}

void WsRenderSStompBox::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    const auto drawBody = [&](const WsRTSPushButton& box) {
        draw(gl, box.partMatrix, {"Knob"});
        draw(gl, box.bodyMatrix, {"Housing"});
    };
    useProgram(gl, renderer.shaders.LNormTexSpec, brightness);
    for (const auto& box : dimmedItems<WsRTSPushButton>()) {
        const DepthOnly depthOnly(gl);
        drawBody(box);
    }
    for (const auto& box : dimmedItems<WsRTSPushButton>()) {
        const WsDimmedBlending dimmed(gl, renderer);
        drawBody(box);
        drawObject(gl, "Light");
    }
    if (!hasNormalItems())
        return;
    for (const auto& box : normalItems<WsRTSPushButton>())
        drawBody(box);

    useProgram(gl, renderer.shaders.PureColor);
    drawLitLamps(gl, renderer, &WsRTMixerItem::objectColor);

    // drawLitLamps has drawn the lit lamps and this loop draws the others, so the two conditions
    // must stay opposites. The percentage is the same for all boxes and is set once; the colour
    // differs and is set for each.
    const auto& tinted = useProgram(gl, renderer.shaders.LPartialTexSpec, brightness);
    gl.glUniform1f(tinted.percentage, 0.1225F);
    for (const auto& box : glItems().rtItems<WsRTSPushButton>()) {
        if (!box.isLit()) {
            gl.glUniform4fv(tinted.color, 1, box.objectColor.raw());
            draw(gl, box.bodyMatrix, {"Light"});
        }
    }
}

void WsRenderSStompBox::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& box : selectedItems<WsRTSPushButton>()) {
        draw(gl, box.bodyMatrix, {"Housing", "Light"});
        draw(gl, box.partMatrix, {"Knob"});
    }
}
