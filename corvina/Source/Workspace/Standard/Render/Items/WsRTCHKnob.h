// A directional or a round knob. Drawn by WsRenderCHKnob and WsRenderRegularKnob.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTCHKnob : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    WsMatrix knobMatrix;  // the cap with its pointer
    WsMatrix baseMatrix;  // the well with its ring of lights
    float brightness = 1.75F;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTCHKnob>(*this); }
};
