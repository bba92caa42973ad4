// A progress indicator. Drawn by WsRenderProgressIndicator.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

// Holds what a frame needs to place the base and the needle; clone() copies the whole item,
// including what it inherits.
struct WsRTProgressIndicator : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    WsMatrix baseMatrix = WsMatrix::identity();
    WsMatrix needleMatrix = WsMatrix::identity();
    float percent = 0;  // from 0 to 1

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTProgressIndicator>(*this); }
};
