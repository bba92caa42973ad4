// The outline and the handles of a selected control. Drawn by WsRenderSelectionBox.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsSelectionBoxItem : WsRTItem {
    using WsRTItem::WsRTItem;

    // The outline: x, y and z of both ends of each line, in the control's own coordinates.
    WsMatrix renderMatrix;
    std::vector<float> lines;
    // The handles: x and y of both ends of each side of each square, on the plane of the stage.
    WsMatrix transformMatrix;
    std::vector<float> boxes;

    bool geometryChanged = true;
    bool allowsResize = false;       // else no handles are drawn
    bool sitsOnShelf = false;        // the handles then cover the outline
    bool constrainedResize = false;  // the outline is then dashed

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsSelectionBoxItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
