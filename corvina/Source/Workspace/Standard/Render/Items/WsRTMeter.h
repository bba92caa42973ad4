// A level meter of one or two columns. Drawn by WsRenderLevelMeter.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"

struct WsRTMeter : WsRTMixerItem {
    using WsRTMixerItem::WsRTMixerItem;

    bool isStereo = false;
    // Segment 1 is the bottom end. Segment 0 does not show as long as its matrix stays zero.
    std::vector<WsMatrix> segmentMatrices;
    std::vector<glColor> segmentColors;  // while lit; alpha is ignored, and the top two are always red
    WsLightSet rightLitLights;           // litLights and unlitLights are the left or only column
    WsLightSet rightUnlitLights;

    int segmentCount() const { return int(std::min(segmentMatrices.size(), segmentColors.size())); }
    void setSegmentCount(int count)
    {
        segmentMatrices.resize(size_t(count));
        segmentColors.resize(size_t(count));
    }
    void setRightLightSets(const WsLightSet& lit, const WsLightSet& unlit)
    {
        rightLitLights = lit;
        rightUnlitLights = unlit;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTMeter>(*this); }
};
