/*
 * Ties a named object of a shared mesh to the matrix it is drawn with, and answers hit tests by
 * sending a ray through the mouse's position into that object. The matrix is the only state that
 * changes after construction, and it is read and written under the lock. createObject() registers
 * the name with the mesh for hit testing, and the event must know its workspace before a ray can
 * be made.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsGLMeshInstance.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

std::shared_ptr<WsGLMeshInstance> WsGLMeshInstance::createTestedObjectNamedWithMesh(
    std::string name, std::shared_ptr<WsGLMesh> mesh)
{
    auto instance = createDeferredTestedObjectNamedWithMesh(std::move(name), std::move(mesh));
    instance->createObject();
    return instance;
}

std::shared_ptr<WsGLMeshInstance> WsGLMeshInstance::createDeferredTestedObjectNamedWithMesh(
    std::string name, std::shared_ptr<WsGLMesh> mesh)
{
    return std::make_shared<WsGLMeshInstance>(std::move(name), std::move(mesh));
}

WsGLMeshInstance::WsGLMeshInstance(std::string name, std::shared_ptr<WsGLMesh> mesh)
    : m_objectName(std::move(name)), m_mesh(std::move(mesh))
{
}

void WsGLMeshInstance::createObject()
{
    if (m_mesh)
        m_mesh->createObjectNamedUseForHitTesting(m_objectName, true);
}

void WsGLMeshInstance::setDrawMatrix(const WsMatrix& matrix)
{
    const std::lock_guard lock(m_lock);
    m_drawMatrix = matrix;
}

WsMatrix WsGLMeshInstance::drawMatrix() const
{
    const std::lock_guard lock(m_lock);
    return m_drawMatrix;
}

float WsGLMeshInstance::detectHitForEvent(const WsMouseEvent& event) const
{
    // An event that has not yet looked for its target has no workspace, and so it counts as a
    // miss.
    const auto* workspace = event.standardWorkspace();
    if (!workspace || !m_mesh)
        return WsGLMesh::noHit;
    return m_mesh->tDepthOfHitForBaryIntersectRayInObjectWithKey(
        workspace->intersectionRayForPointModelViewMatrix(event.location(), drawMatrix()), m_objectName);
}

bool WsGLMeshInstance::isPointInEvent(const WsMouseEvent& event) const
{
    return detectHitForEvent(event) != WsGLMesh::noHit;
}

QRectF WsGLMeshInstance::viewBoundsRectInWorkspace(const WsStandardWorkspace& workspace) const
{
    if (!m_mesh)
        return {};
    // The matrix is captured once by value, so all points are projected alike even if
    // setDrawMatrix() runs meanwhile.
    return m_mesh->windowBounds([&, matrix = drawMatrix()](const glPoint3f& point) {
        return workspace.projectPointToWindowWithMatrix(point, matrix);
    });
}
