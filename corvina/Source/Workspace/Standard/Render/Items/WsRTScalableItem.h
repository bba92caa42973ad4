// The bases of items that are a frame of nine pieces with something in it.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsNinePieces.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsRTScalableItem : WsRTItem, WsNinePieces {
    using WsRTItem::WsRTItem;
};

// A picture or a text in the frame measures::textFrame.
struct WsRTSimpleItem : WsRTScalableItem {
    using WsRTScalableItem::WsRTScalableItem;

    WsMatrix contentMatrix;
    bool hideBackground = false;
};
