// One name in a patch selector. Drawn by WsRenderSelector.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsTextAutoSizing;

struct WsPSNameItem : WsRTItem {
    using WsRTItem::WsRTItem;

    WsMatrix nameMatrix;
    std::shared_ptr<WsTextAutoSizing> textRenderer;  // draws into a rectangle texture; null in an empty row

    void setTextRenderer(std::shared_ptr<WsTextAutoSizing> renderer) { textRenderer = std::move(renderer); }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsPSNameItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
