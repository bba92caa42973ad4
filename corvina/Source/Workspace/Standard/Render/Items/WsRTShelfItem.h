// The lines of a shelf in layout mode. Drawn by WsRenderShelf.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSettingItem.h"

enum class WsShelfManipulation { None, Moving, Rotating };

struct WsRTShelfItem : WsRTSettingItem {
    using WsRTSettingItem::WsRTSettingItem;

    WsMatrix transformMatrix;
    // x and y of both ends of each line.
    std::vector<float> gridVertices;  // alignment guides
    std::vector<float> edgeVertices;  // the two edges, or none
    bool linesChanged = false;

    bool showsLines = false;
    bool isHidden = false;  // the edges are drawn faintly, and only while the shelf is manipulated
    bool isManipulated = false;
    WsShelfManipulation manipulation = WsShelfManipulation::None;

    void clearChangeFlags() override
    {
        WsRTSettingItem::clearChangeFlags();
        linesChanged = false;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTShelfItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
