// A picture on the draw thread: that of an Image control, or of a plate.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"

class WsGLImageItem : public WsGLBufferedItem {
public:
    using WsGLBufferedItem::WsGLBufferedItem;

    // Both functions take the description of the picture from the clone: tex and vertArray, with reloadImage and
    // updateVBO.
    void noteChanges(const auto& picture)
    {
        needsUpload |= picture.updateVBO;
        m_needsTextureLoad |= picture.reloadImage;
    }
    void update(GLContext& gl, WsGLDeallocHelper& helper, const auto& picture)
    {
        if (std::exchange(needsUpload, false))
            drawing::upload(gl, vertexBuffer, picture.vertArray);
        if (std::exchange(m_needsTextureLoad, false))
            texture.update(gl, helper, picture.tex);
    }
    void freeGL(WsGLDeallocHelper& helper) override
    {
        texture.free(helper);
        WsGLBufferedItem::freeGL(helper);
    }

    LoadedTexture texture;

private:
    bool m_needsTextureLoad = true;
};
