// A wheel or a foot pedal, with a bar of lights. Drawn by WsRenderSModWheel and WsRenderSExpressionPedal.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTSLightWheel : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    float activeBrightness = 0;  // from 0, at rest, to 1
    WsMatrix bodyMatrix;
    WsMatrix partMatrix;  // the part that moves

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTSLightWheel>(*this); }
};
