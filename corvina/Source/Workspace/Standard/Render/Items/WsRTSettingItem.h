// The base of what lies behind all controls: shelves and plates. They are queued with WsRenderClass::shelf().
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsRTSettingItem : WsRTItem {
    using WsRTItem::WsRTItem;

    bool onBackgroundShelf = false;  // it is the flat shelf, or lies on it
};
