/*
 * Draws activity lamps as copies of one textured square, kept in a vertex buffer; a lamp adds just
 * its matrix and colour. bind has to come before either draw function, since glDrawArrays reads
 * the buffer that it binds, and unbind detaches that buffer afterwards. Without a mesh this node
 * binds no textures, but the squares are still drawn.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderActivity.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTActivityItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"

using namespace drawing;

WsRenderActivity::WsRenderActivity(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsMeshRenderer(workspace, mesh)
{
    m_outlineLayer = 1;
    auto& gl = workspace.cgl_ctx();
    constexpr float half = measures::activity::size / 2;
    // Each corner holds x and y, then the texture coordinates. The square is centred on the
    // origin, so displayMatrix places its middle.
    constexpr WsQuad square {{{-half, -half, 0, 0}, {half, -half, 1, 0}, {half, half, 1, 1}, {-half, half, 0, 1}}};
    gl.glGenBuffers(1, &m_quadBuffer);
    upload(gl, m_quadBuffer, square);

    createTextureSet(workspace, {1024, 1024});
    if (m_mesh)
        m_specialTexture = m_mesh->textureForKeyAndSizeInContext("Special", {1024, 1024}, gl);
}

WsRenderActivity::~WsRenderActivity()
{
    // The GL objects are handed over, not deleted here, because deleting them needs a current
    // context, which a destructor cannot count on.
    deallocHelper().addVBO(m_quadBuffer);
    deallocHelper().addAndReleaseObject(std::move(m_specialTexture));
}

void WsRenderActivity::bind(GLContext& gl)
{
    if (m_mesh)
        m_mesh->bindTexturesInCGLContextObj(gl);
    WsGLBindQuads(gl, m_quadBuffer);
}

void WsRenderActivity::unbind(GLContext& gl) { gl.glBindBuffer(GL_ARRAY_BUFFER, 0); }

void WsRenderActivity::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    if (m_specialTexture) {
        gl.glActiveTexture(GL_TEXTURE1);
        m_specialTexture->bindTextureInContextObj(gl);
        // Unit 0 is made active again, or later texture binds would go to unit 1.
        gl.glActiveTexture(GL_TEXTURE0);
    }
    const auto& shader = useProgram(gl, renderer.shaders.CompositeColor);
    // Samplers take unit numbers, not texture names; unit 1 is where the special texture was bound
    // above.
    gl.glUniform1i(shader.overlayTex, 1);
    gl.glUniform1i(shader.modifyTex, 2);
    for (const auto& lamp : glItems().rtItems<WsRTActivityItem>()) {
        loadMatrix(gl, lamp.displayMatrix);
        gl.glUniform4fv(shader.color, 1, lamp.activityColor.raw());
        gl.glDrawArrays(GL_QUADS, 0, 4);
    }
}

void WsRenderActivity::drawOutlineItems(GLContext& gl, WsGLRenderer& renderer)
{
    useSelectionProgram(gl, renderer, renderer.outlineColor());
    for (const auto& lamp : glItems().rtItems<WsRTActivityItem>()) {
        if (lamp.isSelected) {
            loadMatrix(gl, lamp.displayMatrix);
            gl.glDrawArrays(GL_QUADS, 0, 4);
        }
    }
}
