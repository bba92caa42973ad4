// The Text control. Drawn by WsRenderText.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTScalableItem.h"

class WsTextBlockRenderer;

struct WsRTTextItem : WsRTSimpleItem {
    using WsRTSimpleItem::WsRTSimpleItem;

    std::shared_ptr<WsTextBlockRenderer> textRenderer;  // draws into a rectangle texture

    void setTextRenderer(std::shared_ptr<WsTextBlockRenderer> renderer) { textRenderer = std::move(renderer); }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTTextItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
