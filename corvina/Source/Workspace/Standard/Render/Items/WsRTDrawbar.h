// An organ drawbar. Drawn by WsRenderDrawbar.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTDrawbar : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    WsMatrix barMatrix;  // raised by position × measures::drawbar::travel
    float position = 0;  // from 0, fully out, to 1
    float brightness = 1.25F;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTDrawbar>(*this); }
};
