/*
 * Draws all bars and then all grips, so that the program changes once per step and not once per
 * drawbar. Bar and outline use the same cutoff and the same scaled position, which keeps the
 * outline on the visible part of the bar.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderDrawbar.h"

#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTDrawbar.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"

using namespace drawing;

WsRenderDrawbar::WsRenderDrawbar(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    m_outlineLayer = 1;
    createObjects({"Bar", "Knob"});
    createTextureSet(workspace, {1024, 1024});
}

void WsRenderDrawbar::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    const auto& bar = useProgram(gl, renderer.shaders.LTexSpecCutoff);
    gl.glUniform1f(bar.cutoff, measures::drawbar::cutoff);
    for (const auto& drawbar : glItems().rtItems<WsRTDrawbar>()) {
        gl.glUniform1f(bar.brightness, drawbar.brightness);
        // Turns the control's position into a distance: 0 gives 0 and 1 gives the full travel.
        // drawOutlineItems() must use the same formula.
        gl.glUniform1f(bar.position, drawbar.position * measures::drawbar::travel);
        draw(gl, drawbar.barMatrix, {"Bar"});
    }

    const auto& grip = useProgram(gl, renderer.shaders.LPartialTexSpec);
    gl.glUniform1f(grip.percentage, 0.5F);
    for (const auto& drawbar : glItems().rtItems<WsRTDrawbar>()) {
        gl.glUniform1f(grip.brightness, drawbar.brightness);
        gl.glUniform4fv(grip.color, 1, drawbar.objectColor.raw());
        draw(gl, drawbar.barMatrix, {"Knob"});
    }
}

void WsRenderDrawbar::drawOutlineItems(GLContext& gl, WsGLRenderer& renderer)
{
    // Selects a program with a cutoff, as the outline would otherwise include the part of the bar
    // that is cut off. The new program needs its outline colour set here, too.
    const auto& outline = useProgram(gl, renderer.shaders.PureColorCutoff);
    gl.glUniform4fv(outline.color, 1, renderer.outlineColor().raw());
    gl.glUniform1f(outline.cutoff, measures::drawbar::cutoff);
    for (const auto& drawbar : selectedItems<WsRTDrawbar>()) {
        gl.glUniform1f(outline.position, drawbar.position * measures::drawbar::travel);
        draw(gl, drawbar.barMatrix, {"Bar", "Knob"});
    }
}
