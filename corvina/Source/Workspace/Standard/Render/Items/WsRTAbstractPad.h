// Buttons and drum pads. Drawn by WsRenderButton and WsRenderDrumPad.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTAbstractPad : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    WsMatrix padMatrix;
    glColor padColor;    // alpha: brightness of the face
    bool isLit = false;  // stays true for at least one frame

    std::shared_ptr<WsGLItem> createGLItem() override;
};

struct WsRTButton : WsRTAbstractPad {
    using WsRTAbstractPad::WsRTAbstractPad;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTButton>(*this); }
};

struct WsRTDrumPad : WsRTAbstractPad {
    using WsRTAbstractPad::WsRTAbstractPad;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTDrumPad>(*this); }
};
