// A control that draws its picture off screen, into a texture of its own. Drawn by WsRenderPBuffer.
#pragma once

#include <mutex>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsGLResource;

struct WsRPBufferItem : WsRTItem {
    using WsRTItem::WsRTItem;

    unsigned textureName = 0;                 // a rectangle texture; nothing shows for 0
    std::shared_ptr<WsGLResource> pbuffer;    // what owns the texture, kept for as long as a clone may draw it
    std::shared_ptr<std::mutex> textureLock;  // may be null
    WsMatrix displayMatrix;
    WsQuad vertArray {};     // texture coordinates in pixels
    bool updateVBO = false;  // vertArray has changed

    void clearChangeFlags() override
    {
        WsRTItem::clearChangeFlags();
        updateVBO = false;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRPBufferItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
