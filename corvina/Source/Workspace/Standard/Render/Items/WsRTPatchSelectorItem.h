// A patch selector without its names, which are WsPSNameItems. Drawn by WsRenderSelector.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTScalableItem.h"

// The highlight of one column, in the frame measures::selectorHighlight.
struct WsPSColumnItem : WsNinePieces {
    bool isSelected = false;  // the highlight is drawn
};

struct WsRTPatchSelectorItem : WsRTScalableItem {
    using WsRTScalableItem::WsRTScalableItem;

    // The control's settings, as it stores them.
    int songDisplayMode = 0;        // 1: two columns
    int displayPatchesAndSets = 0;  // 1: patches only

    glColor highlightColor;
    WsPSColumnItem firstColumn;                                  // of the patches
    WsPSColumnItem secondColumn;                                 // of the sets
    WsMatrix columnMatrix, columnTopMatrix, columnBottomMatrix;  // the line between the columns

    bool showsTwoColumns() const { return songDisplayMode == 1 && displayPatchesAndSets == 0; }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTPatchSelectorItem>(*this); }
};
