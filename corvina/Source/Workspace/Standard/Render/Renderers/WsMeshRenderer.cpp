/*
 * Finds a theme's mesh, prepares the objects and textures that a node needs from it, and draws
 * those objects at given matrices. Preparation belongs in the constructors of the nodes; without a
 * mesh, createObject and createTextureSet do nothing.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"
#include "platform/base/Log.h"

std::shared_ptr<WsGLMesh> WsMeshRenderer::themeMesh(const WsRenderHost& workspace, const QString& key)
{
    return WsGLMesh::meshForPath(workspace.meshPathInCurrentThemeForKey(key));
}

void WsMeshRenderer::createObject(WsGLMeshLoad* mesh, std::string_view name)
{
    if (!mesh)
        return;
    if (!mesh->mesh()->dictionaryForName(name))
        logText("The mesh " + mesh->mesh()->meshPath().toStdString() + " has no object \"" + std::string(name) + "\".");
    mesh->createObject(name);
}

void WsMeshRenderer::createTextureSet(const WsRenderHost& workspace, const QSizeF& size) const
{
    if (m_mesh)
        m_mesh->createTextureSetForSizeInContext(size, workspace.cgl_ctx());
}

void WsMeshRenderer::draw(GLContext& gl, const WsMatrix& matrix, Names names) const
{
    // The matrix stays loaded, and callers rely on that when they follow up with drawObject.
    drawing::loadMatrix(gl, matrix);
    drawObjects(gl, {names.begin(), names.size()});
}

void WsMeshRenderer::drawFrame(GLContext& gl, const WsNinePieces& pieces, const FrameNames& names) const
{
    // Names and matrices are paired by index: 4 is "TL" with tlCornerMatrix, and 8, the main
    // piece, comes last. Other names must keep this order.
    for (size_t piece = 0; piece < names.size(); ++piece)
        draw(gl, pieces.*frameMatrices[piece], {names[piece]});
}
