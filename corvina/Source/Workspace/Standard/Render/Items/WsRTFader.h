// A vertical or a horizontal fader. Drawn by WsRenderFader.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTFader : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    WsMatrix knobMatrix;  // the cap with its light
    WsMatrix topMatrix, bottomMatrix;
    WsMatrix sizeableMatrix;           // the stretched track
    WsMatrix scalerMatrix, texMatrix;  // stretch of the track, for a shader that keeps its texture undistorted
    float brightness = 1.25F;
    std::vector<WsMatrix> lightMatrices;  // an odd number; the middle one draws "Light Mid"

    int lightCount() const { return int(lightMatrices.size()); }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTFader>(*this); }
};
