// The lamp that shows MIDI activity. Drawn by WsRenderActivity.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsRTActivityItem : WsRTItem {
    using WsRTItem::WsRTItem;

    WsMatrix displayMatrix = WsMatrix::identity();  // for a square of one block
    glColor activityColor;                          // black when it is off

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTActivityItem>(*this); }
};
