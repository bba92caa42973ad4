// One zone above a keyboard: a bar over the layer's keys, filled as far as the velocity. Drawn by WsRenderKeyboard.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsSpaceQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsTextAutoFit;

struct WsRLayerItem : WsRTItem {
    using WsRTItem::WsRTItem;

    bool isVisible = false;
    // The alpha of these colours is how brightly the zone is lit, not its opacity. At rest it is 0.
    glColor barColor;
    glColor fillColor;
    float fillLevel = 0;  // the fill is drawn only above 0
    float rowOffset = 0;  // the height above the keyboard at which it lies

    // Column by column from the left, each from the bottom up.
    std::array<WsMatrix, 8> barMatrices;   // without the middle column's middle
    std::array<WsMatrix, 7> fillMatrices;  // of the middle column only the top
    std::array<WsMatrix, 9> frontMatrices;

    WsMatrix labelMatrix;
    bool showTextOnTop = false;
    struct LabelVertices {
        WsSpaceQuad onTop;
        WsSpaceQuad inFront;
    } labelVertices;
    bool labelVertsChanged = false;
    std::shared_ptr<WsTextAutoFit> textRenderer;  // draws into a 2D texture
    bool textChanged = false;

    void setTextRenderer(std::shared_ptr<WsTextAutoFit> renderer)
    {
        textChanged |= textRenderer != renderer;
        textRenderer = std::move(renderer);
    }
    void clearChangeFlags() override
    {
        WsRTItem::clearChangeFlags();
        labelVertsChanged = textChanged = false;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRLayerItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
