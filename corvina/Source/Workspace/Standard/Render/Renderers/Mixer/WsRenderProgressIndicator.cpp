/*
 * Draws all progress indicators in two passes, one program each: first the textured bases and
 * needles, then the coloured fills. Both loops run over the same items, so the program changes
 * once a pass and not once an item. The needle has a matrix of its own, while the fill shares that
 * of the base.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderProgressIndicator.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTProgressIndicator.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"

using namespace drawing;

WsRenderProgressIndicator::WsRenderProgressIndicator(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    createObjects({"Base", "Fill", "Needle"});
    createTextureSet(workspace, {1024, 1024});
}

void WsRenderProgressIndicator::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.LNormTexSpec, 1.75F);
    for (const auto& indicator : glItems().rtItems<WsRTProgressIndicator>()) {
        draw(gl, indicator.baseMatrix, {"Base"});
        draw(gl, indicator.needleMatrix, {"Needle"});
    }

    const auto& fill = useProgram(gl, renderer.shaders.ProgressFill);
    gl.glColor4fv(grey(0.25F).raw());
    for (const auto& indicator : glItems().rtItems<WsRTProgressIndicator>()) {
        // Uniforms keep their values between draws, so both are set again for each indicator;
        // otherwise it would show the previous one's colour and percentage.
        gl.glUniform4fv(fill.color, 1, indicator.objectColor.raw());
        gl.glUniform1f(fill.percent, indicator.percent);
        draw(gl, indicator.baseMatrix, {"Fill"});
    }
}

void WsRenderProgressIndicator::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& indicator : selectedItems<WsRTProgressIndicator>())
        draw(gl, indicator.baseMatrix, {"Base"});
}
