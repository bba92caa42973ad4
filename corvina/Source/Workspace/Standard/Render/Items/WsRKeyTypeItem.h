// One key of a keyboard. Drawn by WsRenderKeyboard.
#pragma once

#include <QString>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

struct WsRKeyTypeItem : WsRTItem {
    WsRKeyTypeItem(QString shape, bool black, WsCreator creator = WsNewCreator())
        : WsRTItem(creator), meshName(std::move(shape)), isBlack(black)
    {
    }

    WsMatrix keyMatrix;      // up or pressed
    bool isPressed = false;  // a black key lights up then
    const QString meshName;  // of a white key, such as "PianoKeyWhiteC"
    const bool isBlack;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRKeyTypeItem>(*this); }
};
