// A sustain pedal or a foot switch, with one lamp. Drawn by WsRenderSSustainPedal and WsRenderSStompBox.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTSPushButton : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    float value = 0;
    WsMatrix bodyMatrix;
    WsMatrix partMatrix;  // the part that moves

    bool isLit() const { return value >= 0.5F; }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTSPushButton>(*this); }
};
