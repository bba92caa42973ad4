/*
 * Draws a nine-piece frame for each text that asks for a background, dimmed texts first and normal
 * ones after them, each group with its own program. Depth testing is off for all of it, so frames
 * overlap in drawing order and write no depth.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderTextParam.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTText.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"

using namespace drawing;

WsRenderTextParam::WsRenderTextParam(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    createObjects(frameNames);
}

void WsRenderTextParam::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    const auto drawFrames = [&](const auto& texts) {
        for (const WsRTText& text : texts)
            if (text.drawsBackground)
                drawFrame(gl, text);
    };
    const Disabled flat(gl, GL_DEPTH_TEST);
    gl.glColor4fv(grey(0).raw());
    setSpecular(gl, grey(0));

    if (hasDimmedItems()) {
        useProgram(gl, renderer.shaders.LambertColor);
        const WsDimmedBlending dimmed(gl, renderer);
        const auto [r, g, b, a] = renderer.frameColor;
        constexpr float more = 0.015F;
        // Comes after WsDimmedBlending so that this constant is the one in force: a frameColor
        // channel of 0.2 becomes 0.215.
        gl.glBlendColor(r + more, g + more, b + more, a + more);
        drawFrames(dimmedItems<WsRTText>());
    }
    useProgram(gl, renderer.shaders.LambMatchBright, 0.75F);
    drawFrames(normalItems<WsRTText>());
}

void WsRenderTextParam::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    // drawsBackground is not checked: a selected text without a background still gets an outline.
    for (const auto& text : selectedItems<WsRTText>())
        drawFrame(gl, text);
}
