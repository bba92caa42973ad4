// The parameter text: the frame around its label. Drawn by WsRenderTextParam.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsNinePieces.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTText : WsRTMixerItem, WsNinePieces {
    explicit WsRTText(WsCreator creator = WsNewCreator()) : WsRTMixerItem(creator) { hasBadge = false; }

    bool drawsBackground = false;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTText>(*this); }
};
