// A mixer control on the draw thread. Its vertex buffer holds the badge.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"

class WsGLMixerItem : public WsGLBufferedItem {
public:
    using WsGLBufferedItem::WsGLBufferedItem;

    void freeGL(WsGLDeallocHelper& helper) override
    {
        label.free(helper);
        WsGLBufferedItem::freeGL(helper);
    }

    LoadedText label;
};
