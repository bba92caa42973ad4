// One object of a mesh where a control draws it, for finding out whether the mouse is on it. Thread-safe, but not
// real-time safe.
#pragma once

#include <QRectF>
#include <memory>
#include <mutex>
#include <string>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

class WsGLMesh;
class WsMouseEvent;
class WsStandardWorkspace;

class WsGLMeshInstance {
public:
    // A null mesh is never hit.
    static std::shared_ptr<WsGLMeshInstance> createTestedObjectNamedWithMesh(
        std::string name, std::shared_ptr<WsGLMesh> mesh);
    // This one is not hit until createObject() is called.
    static std::shared_ptr<WsGLMeshInstance> createDeferredTestedObjectNamedWithMesh(
        std::string name, std::shared_ptr<WsGLMesh> mesh);
    WsGLMeshInstance(std::string name, std::shared_ptr<WsGLMesh> mesh);

    void createObject();
    // The model-view matrix with which the object is drawn.
    void setDrawMatrix(const WsMatrix& matrix);

    // The distance from the near plane at which the event hits the object, or WsGLMesh::noHit. The event must already
    // have looked for its target.
    float detectHitForEvent(const WsMouseEvent& event) const;
    bool isPointInEvent(const WsMouseEvent& event) const;
    // In pixels, around all objects of the mesh that can be hit.
    QRectF viewBoundsRectInWorkspace(const WsStandardWorkspace& workspace) const;

private:
    WsMatrix drawMatrix() const;

    const std::string m_objectName;
    const std::shared_ptr<WsGLMesh> m_mesh;
    mutable std::mutex m_lock;
    WsMatrix m_drawMatrix;
};

// The result of one hit test among several, of which the one with the least depth counts.
template <typename Control>
struct WsGLHitObject {

    Control* object = nullptr;
    float zDepth = 0;
    bool didHit = false;

    // ---- Offered: Corvina does not call these ----

    static WsGLHitObject hitObjectDidHit(bool didHit, float zDepth, Control* object)
    {
        return {object, didHit ? zDepth : 0, didHit};
    }
};
