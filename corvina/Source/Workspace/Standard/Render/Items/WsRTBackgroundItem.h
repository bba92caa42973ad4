// A plate behind a group of controls: the theme's glass plate, or a picture. Drawn by WsRenderShelf.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsCross.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsNinePieces.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSettingItem.h"

class WsGLAbstractTexture;

struct WsRTBackgroundItem : WsRTSettingItem {
    using WsRTSettingItem::WsRTSettingItem;

    // In the frame measures::glassPlate.
    struct Panel : WsNinePieces {
        float brightness = 1;
        // For a shader that keeps its texture undistorted: the pieces' texture matrices, and the stretch of the middle,
        // the sides, top and bottom, and the corners.
        WsNinePieces textureMatrices;
        WsMatrix primaryDispMatrix, yDispMatrix, xDispMatrix, cornerDispMatrix;
    };
    struct Image {
        WsMatrix displayMatrix;
        struct Vertices {
            WsCross cross;
            std::array<WsQuad, 9> quads {};  // a 2D texture uses all, a rectangle texture the first
        } vertArray;
        bool updateVBO = false;  // vertArray has changed
        std::shared_ptr<WsGLAbstractTexture> tex;
        bool reloadImage = false;
        bool isInLayoutMode = false;
        bool stretchToFit = false;
    };

    bool isImage = false;  // true: `image` is drawn, false: `panel`
    Panel panel;
    Image image;
    bool isTexture2D = false;

    void setTexture(std::shared_ptr<WsGLAbstractTexture> texture);
    void clearChangeFlags() override
    {
        WsRTSettingItem::clearChangeFlags();
        image.updateVBO = image.reloadImage = false;
    }
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTBackgroundItem>(*this); }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
