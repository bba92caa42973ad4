/*
 * Draws normal faders in three steps: the lit parts in plain colour, then the cap, ends and unlit
 * lights with textures, and at last the stretched track. Dimmed faders are blended in before that
 * last step. The drawing helpers select no program themselves, so each step puts its own in use
 * before calling them.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderFader.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTFader.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"

using namespace drawing;

namespace {

constexpr float dimmedBrightness = 1.25F;

// Sets the values that are the same for all faders; those that differ are left to drawTrack().
void useTrackProgram(GLContext& gl, const WsGLRenderer& renderer)
{
    const auto& track = useProgram(gl, renderer.shaders.LNormTSLim);
    gl.glUniform1f(track.texStart, 0.1F);
    gl.glUniform1f(track.texLength, 0.7F);
}

}  // namespace

WsRenderFader::WsRenderFader(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    m_drawsGlow = true;
    createObjects({"Bottom", "Top", "Sizeable", "Light Mid", "Light Regular", "Center Light", "Knob"});
    createTextureSet(workspace, {512, 1024});
}

void WsRenderFader::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.PureColor);
    for (const auto& fader : normalItems<WsRTFader>())
        drawLitParts(gl, renderer, fader, fader.objectColor);

    const auto& body = useProgram(gl, renderer.shaders.LNormTexSpec);
    for (const auto& fader : normalItems<WsRTFader>()) {
        gl.glUniform1f(body.brightness, fader.brightness);
        drawCapAndEnds(gl, fader);
        for (const int light : fader.unlitLights)
            drawLight(gl, light, fader);
    }
    if (hasDimmedItems())
        drawDimmedItems(gl, renderer);

    // Needed in both cases: without dimmed faders the body program is still in use here, and with
    // them the track program has merely been left over from drawDimmedItems().
    useTrackProgram(gl, renderer);
    for (const auto& fader : normalItems<WsRTFader>())
        drawTrack(gl, renderer, fader, fader.brightness);
}

void WsRenderFader::drawDimmedItems(GLContext& gl, WsGLRenderer& renderer) const
{
    const WsDimmedBlending dimmed(gl, renderer);
    useProgram(gl, renderer.shaders.LNormTexSpec, dimmedBrightness);
    for (const auto& fader : dimmedItems<WsRTFader>()) {
        drawCapAndEnds(gl, fader);
        // Lit lights are blended twice, which still hints at the value.
        for (const int light : fader.litLights)
            drawLight(gl, light, fader);
        // Drawn as part of the textured body, because dimmed faders never reach drawLitParts() in
        // this pass.
        draw(gl, fader.knobMatrix, {"Center Light"});
        // Runs over all lights, including those just drawn. With 11 lights of which 0 to 3 are
        // lit, those four are drawn twice and the other seven once.
        for (int light = 0; light < fader.lightCount(); ++light)
            drawLight(gl, light, fader);
    }
    useTrackProgram(gl, renderer);
    for (const auto& fader : dimmedItems<WsRTFader>())
        drawTrack(gl, renderer, fader, dimmedBrightness);
}

void WsRenderFader::drawCapAndEnds(GLContext& gl, const WsRTFader& fader) const
{
    draw(gl, fader.knobMatrix, {"Knob"});
    draw(gl, fader.topMatrix, {"Top"});
    draw(gl, fader.bottomMatrix, {"Bottom"});
}

void WsRenderFader::drawTrack(GLContext& gl, WsGLRenderer& renderer, const WsRTFader& fader, float brightness) const
{
    const auto& track = renderer.shaders.LNormTSLim;
    gl.glUniform1f(track.brightness, brightness);
    // OpenGL reports -1 for a uniform that a program does not have, and the matrices are skipped
    // then. The calls in useTrackProgram() need no such check, as glUniform1f() ignores a location
    // of -1.
    if (track.texStart != -1) {
        gl.glUniformMatrix4fv(track.scalerMatrix, 1, GL_FALSE, fader.scalerMatrix.data());
        gl.glUniformMatrix4fv(track.texMatrix, 1, GL_FALSE, fader.texMatrix.data());
    }
    draw(gl, fader.sizeableMatrix, {"Sizeable"});
}

void WsRenderFader::drawLitParts(
    GLContext& gl, WsGLRenderer& renderer, const WsRTFader& fader, const glColor& color) const
{
    setPureColor(gl, renderer, color);
    draw(gl, fader.knobMatrix, {"Center Light"});
    for (const int light : fader.litLights)
        drawLight(gl, light, fader);
}

void WsRenderFader::drawLight(GLContext& gl, int light, const WsRTFader& fader) const
{
    // Numbers from the light count upwards are skipped, which keeps the index within the fader's
    // lights. The middle comes from an integer division: of 11 lights, number 5 is the "Light
    // Mid", with five on either side.
    if (light < fader.lightCount())
        draw(gl, fader.lightMatrices[size_t(light)], {light == fader.lightCount() / 2 ? "Light Mid" : "Light Regular"});
}

void WsRenderFader::drawGlowItems(GLContext& gl, WsGLRenderer& renderer)
{
    for (const auto& fader : glItems().rtItems<WsRTFader>())
        drawLitParts(gl, renderer, fader, fader.lightColor);
}

void WsRenderFader::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    // Leaves out the cap and the lights, so the outline does not depend on knobMatrix.
    for (const auto& fader : selectedItems<WsRTFader>()) {
        draw(gl, fader.topMatrix, {"Top"});
        draw(gl, fader.sizeableMatrix, {"Sizeable"});
        draw(gl, fader.bottomMatrix, {"Bottom"});
    }
}
