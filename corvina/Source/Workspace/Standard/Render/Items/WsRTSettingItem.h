// Base of the items behind all controls: shelves and plates. They are queued with WsRenderClass::shelf().
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsRTSettingItem : WsRTItem {
    using WsRTItem::WsRTItem;

    bool onBackgroundShelf = false;  // the flat shelf itself, or a plate on it
};
