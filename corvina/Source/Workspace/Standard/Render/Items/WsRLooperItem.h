// The waveform control: two pages of tape that scroll under a play line. Drawn by WsRenderLooper.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsSpaceQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsGLAbstractTexture;

// In eye coordinates: the control's matrix has already been applied.
struct WsLooperQuads {
    WsSpaceQuad background;
    std::array<WsSpaceQuad, 2> tape;  // texture coordinates in pixels
    std::array<WsSpaceQuad, 3> shadows;
    std::array<WsSpaceQuad, 7> looper;  // four corners, two marks, and the play line
};
static_assert(sizeof(WsLooperQuads) == 13 * sizeof(WsSpaceQuad));

struct WsRLooperItem : WsRTItem {
    using WsRTItem::WsRTItem;

    WsMatrix displayMatrix;
    WsLooperQuads looperArrayType;
    bool verticesChanged = false;
    std::array<unsigned, 2> tapeOrder {};  // the tapes, 0 and 1, in the order in which they are drawn
    std::array<std::shared_ptr<WsGLAbstractTexture>, 2> tapeTextures;
    bool texturesChanged = false;

    void setRetainedObject(size_t tape, std::shared_ptr<WsGLAbstractTexture> texture)
    {
        texturesChanged |= tapeTextures.at(tape) != texture;
        tapeTextures[tape] = std::move(texture);
    }
    void clearChangeFlags() override
    {
        WsRTItem::clearChangeFlags();
        verticesChanged = texturesChanged = false;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRLooperItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
