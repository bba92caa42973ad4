// A VU meter. Drawn by WsRenderVUMeter.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

// Holds the placement of the meter and its needle; clone() copies these with everything inherited
// from the mixer item.
struct WsRTVUMeter : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    WsMatrix meterMatrix = WsMatrix::identity();
    WsMatrix needleMatrix = WsMatrix::identity();

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTVUMeter>(*this); }
};
