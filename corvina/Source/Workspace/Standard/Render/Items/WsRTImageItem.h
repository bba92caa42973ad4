// The Image control. Drawn by WsRenderImage.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsCross.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTScalableItem.h"

// Holds an image's vertices and texture, with flags for what has changed since they were last
// cleared. setTexture raises reloadImage, while updateVBO is left to whoever writes the vertices;
// clearChangeFlags lowers both.
class WsGLAbstractTexture;

struct WsRTImageItem : WsRTSimpleItem {
    using WsRTSimpleItem::WsRTSimpleItem;

    struct Vertices {
        WsQuad picture {};  // texture coordinates in pixels
        WsCross cross;
    } vertArray;
    bool updateVBO = false;  // vertArray has changed
    bool isInLayoutMode = false;
    std::shared_ptr<WsGLAbstractTexture> tex;
    bool reloadImage = false;

    void setTexture(std::shared_ptr<WsGLAbstractTexture> texture)
    {
        // Compared before the move, and accumulated so that setting the same texture again does
        // not hide an earlier change.
        reloadImage |= tex != texture;
        tex = std::move(texture);
    }
    void clearChangeFlags() override
    {
        WsRTSimpleItem::clearChangeFlags();
        updateVBO = reloadImage = false;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTImageItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
