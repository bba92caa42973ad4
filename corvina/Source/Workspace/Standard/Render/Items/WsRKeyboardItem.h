// The case of a keyboard. Its keys are WsRKeyTypeItems, its zones WsRLayerItems. All are drawn by WsRenderKeyboard.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsRKeyboardItem : WsRTItem {
    using WsRTItem::WsRTItem;

    WsMatrix keyAreaMatrix;
    WsMatrix lCaseLMatrix, lCaseSizeableMatrix, lCaseRMatrix;
    WsMatrix rCaseLMatrix, rCaseSizeableMatrix, rCaseRMatrix;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRKeyboardItem>(*this); }
};
