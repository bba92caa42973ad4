/*
 * Draws two kinds of control that share a bar of 13 lights: the base class draws the lights and
 * their glow, and the two derived classes add the bodies. Body parts and unlit lights come first
 * with a textured program, lit lights after them in pure colour. bodyMatrix places the fixed parts
 * and the bar, partMatrix the moving part. The light functions load no matrix, so bodyMatrix must
 * be the last one loaded before they are called.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderSLightWheel.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSLightWheel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"

using namespace drawing;

namespace {

constexpr float restingBrightness = 0.75F;

// The vector is created on first use and never deleted, so the returned span stays valid until the
// program ends, even while static objects are being destroyed.
std::span<const std::string> barLightNames()
{
    static const auto* const names = new std::vector<std::string> {"Light 00", "Light 01", "Light 02", "Light 03",
        "Light 04", "Light 05", "Light 06", "Light 07", "Light 08", "Light 09", "Light 10", "Light 11", "Light 12"};
    return *names;
}

// A brightness of 0.75 at rest rises by half of activeBrightness: 1 gives 1.25. A dimmed item
// stays at 0.75. LNormTexSpec must be the program in use, since glUniform1f writes to the current
// one.
void setBodyBrightness(GLContext& gl, const WsGLRenderer& renderer, const WsRTSLightWheel& item)
{
    const float active = item.drawDimmed ? 0 : item.activeBrightness;
    gl.glUniform1f(renderer.shaders.LNormTexSpec.brightness, restingBrightness + active / 2);
}

}  // namespace

WsRenderSLightWheel::WsRenderSLightWheel(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    m_drawsGlow = true;
    createObjects(barLightNames());
    createTextureSet(workspace, {1024, 1024});
}

void WsRenderSLightWheel::drawUnlitLights(GLContext& gl, const WsRTSLightWheel& item) const
{
    drawLights(gl, item.unlitLights, barLightNames());
}

void WsRenderSLightWheel::drawLitLights(GLContext& gl, const WsRTSLightWheel& item) const
{
    drawLights(gl, item.litLights, barLightNames());
}

void WsRenderSLightWheel::drawGlowItems(GLContext& gl, WsGLRenderer& renderer)
{
    // Dimmed items are included. The glow takes lightColor, whereas the lit lights themselves are
    // drawn in objectColor.
    for (const auto& item : glItems().rtItems<WsRTSLightWheel>()) {
        setPureColor(gl, renderer, item.lightColor);
        loadMatrix(gl, item.bodyMatrix);
        drawLitLights(gl, item);
    }
}

// ---- The wheel -----------------------------------------------------------------------------------------------------

WsRenderSModWheel::WsRenderSModWheel(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderSLightWheel(workspace, mesh)
{
    createObjects({"Main Light", "Knob", "Interior", "Mask", "Housing"});
}

void WsRenderSModWheel::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    // No brightness is passed because drawWheel sets it for each wheel.
    useProgram(gl, renderer.shaders.LNormTexSpec);
    gl.glColor4fv(grey(0).raw());
    for (const auto& wheel : normalItems<WsRTSLightWheel>())
        drawWheel(gl, renderer, wheel);
    for (const auto& wheel : dimmedItems<WsRTSLightWheel>()) {
        const WsDimmedBlending dimmed(gl, renderer);
        drawWheel(gl, renderer, wheel);
        // Dimmed wheels get their main light here, with the textured program; the pure colour pass
        // below leaves them out.
        draw(gl, wheel.partMatrix, {"Main Light"});
    }

    useProgram(gl, renderer.shaders.PureColor);
    for (const auto& wheel : normalItems<WsRTSLightWheel>()) {
        setPureColor(gl, renderer, wheel.objectColor);
        loadMatrix(gl, wheel.bodyMatrix);
        drawLitLights(gl, wheel);
        draw(gl, wheel.partMatrix, {"Main Light"});
    }
}

// The stencil mask hides the wheel below its housing. Each wheel first clears the part of its neighbour's mask that it
// covers.
void WsRenderSModWheel::drawWheel(GLContext& gl, WsGLRenderer& renderer, const WsRTSLightWheel& wheel) const
{
    // At bodyMatrix the knob only resets the stencil, and the mask then marks its own area;
    // drawObject reuses the matrix that draw has loaded. The knob that is seen comes last, at
    // partMatrix and only outside the marks, so the marks must be complete by then.
    const Stencil slot(gl, stencil::rendererBits);
    slot.mark(0);
    draw(gl, wheel.bodyMatrix, {"Knob"});
    slot.mark(stencil::mask);
    drawObject(gl, "Mask");

    slot.show();
    setBodyBrightness(gl, renderer, wheel);
    drawUnlitLights(gl, wheel);
    drawObject(gl, "Housing");
    slot.showOutside(stencil::mask);
    draw(gl, wheel.partMatrix, {"Knob"});
}

void WsRenderSModWheel::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& wheel : selectedItems<WsRTSLightWheel>()) {
        draw(gl, wheel.bodyMatrix, {"Housing", "Interior"});
        // The lights need the bodyMatrix that the call above loaded, so the main light, which
        // loads partMatrix, has to come after them.
        drawUnlitLights(gl, wheel);
        drawLitLights(gl, wheel);
        draw(gl, wheel.partMatrix, {"Main Light"});
    }
}

// ---- The foot pedal ------------------------------------------------------------------------------------------------

WsRenderSExpressionPedal::WsRenderSExpressionPedal(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderSLightWheel(workspace, mesh)
{
    createObjects({"Base", "Housing", "Pedal"});
}

void WsRenderSExpressionPedal::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    // This resting brightness serves the dimmed pedals, which set none of their own. They must
    // come before the normal ones, whose setBodyBrightness changes the uniform.
    useProgram(gl, renderer.shaders.LNormTexSpec, restingBrightness);
    if (hasDimmedItems())
        drawDimmedItems(gl, renderer);
    for (const auto& pedal : normalItems<WsRTSLightWheel>()) {
        setBodyBrightness(gl, renderer, pedal);
        draw(gl, pedal.partMatrix, {"Pedal"});
        draw(gl, pedal.bodyMatrix, {"Base", "Housing"});
        drawUnlitLights(gl, pedal);
    }

    useProgram(gl, renderer.shaders.PureColor);
    for (const auto& pedal : normalItems<WsRTSLightWheel>()) {
        setPureColor(gl, renderer, pedal.objectColor);
        loadMatrix(gl, pedal.bodyMatrix);
        drawLitLights(gl, pedal);
    }

    // The tread may cover lights, whose glow must not show through it.
    const Stencil treads(gl, stencil::rendererBits);
    treads.mark(stencil::noGlow);
    for (const auto& pedal : normalItems<WsRTSLightWheel>())
        draw(gl, pedal.partMatrix, {"Pedal"});
}

void WsRenderSExpressionPedal::drawDimmedItems(GLContext& gl, WsGLRenderer& renderer) const
{
    const auto drawPedalsAndBases = [&] {
        for (const auto& pedal : dimmedItems<WsRTSLightWheel>()) {
            draw(gl, pedal.partMatrix, {"Pedal"});
            draw(gl, pedal.bodyMatrix, {"Base"});
        }
    };
    {
        // The depth of all dimmed pedals and bases is laid down first, so that where they overlap
        // only the front surface is blended. The block ends DepthOnly before the blending starts,
        // or no colour would be written.
        const DepthOnly depthOnly(gl);
        drawPedalsAndBases();
    }
    const WsDimmedBlending dimmed(gl, renderer);
    drawPedalsAndBases();
    for (const auto& pedal : dimmedItems<WsRTSLightWheel>()) {
        draw(gl, pedal.bodyMatrix, {"Housing"});
        drawUnlitLights(gl, pedal);
    }
}

void WsRenderSExpressionPedal::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& pedal : selectedItems<WsRTSLightWheel>()) {
        draw(gl, pedal.bodyMatrix, {"Housing"});
        drawUnlitLights(gl, pedal);
        drawLitLights(gl, pedal);
        draw(gl, pedal.partMatrix, {"Pedal"});
    }
}
