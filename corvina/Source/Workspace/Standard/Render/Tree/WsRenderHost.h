// What the render tree needs from the workspace that it draws. In the program the host is WsStandardWorkspace, in tests
// OffscreenStage. Called on the thread that has the context.
#pragma once

#include <QSizeF>
#include <QString>
#include <memory>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

class GLContext;
class WsGLDeallocHelper;

class WsRenderHost {
public:
    // Valid only while there is a render tree.
    virtual GLContext& cgl_ctx() const = 0;
    // The key of the meshes, textures and shaders of that context. From any thread.
    virtual WsGLContextKey contextKey() const = 0;
    // From any thread.
    virtual const std::shared_ptr<WsGLDeallocHelper>& glDeallocHelper() const = 0;
    // The mesh file that the theme has for a key such as "Glass Plate"; empty when it has none.
    virtual QString meshPathInCurrentThemeForKey(const QString& key) const = 0;
    // Whether selection boxes are drawn.
    virtual bool showOutlineSelection() const = 0;
    // Carries out RIS_GLVIEWSIZE.
    virtual void setGLViewSize(const QSizeF& size) = 0;

protected:
    ~WsRenderHost() = default;
};
