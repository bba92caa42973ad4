/*
 * Draws the faces of all meters, marking the stencil as it goes, and then all needles where the
 * marks are. A needle is thus cut off at the edge of the faces, but can still show on the face of
 * another meter.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderVUMeter.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTVUMeter.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"

using namespace drawing;

WsRenderVUMeter::WsRenderVUMeter(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    m_outlineLayer = 1;
    createObjects({"Meter", "Needle"});
    createTextureSet(workspace, {1024, 512});
}

void WsRenderVUMeter::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.PureTexture);
    const Stencil faces(gl, stencil::rendererBits);
    {
        const Enabled alphaTest(gl, GL_ALPHA_TEST);
        // Pixels with an alpha of 0 are dropped before they reach the stencil, so the transparent
        // parts of the texture neither show nor count as face.
        gl.glAlphaFunc(GL_NOTEQUAL, 0);
        faces.showAndMark(stencil::mask);
        for (const auto& meter : glItems().rtItems<WsRTVUMeter>())
            draw(gl, meter.meterMatrix, {"Meter"});
    }
    faces.showInside(stencil::mask);
    for (const auto& meter : glItems().rtItems<WsRTVUMeter>())
        draw(gl, meter.needleMatrix, {"Needle"});
}

void WsRenderVUMeter::drawOutlineItems(GLContext& gl, WsGLRenderer& renderer)
{
    useSelectionProgram(gl, renderer, renderer.outlineColor());
    for (const auto& meter : selectedItems<WsRTVUMeter>())
        draw(gl, meter.meterMatrix, {"Meter"});
}
