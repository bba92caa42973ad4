// Grey placeholder layers, which show the height of a keyboard's layer display in layout mode. The top row has the
// label.
#pragma once

#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

struct WsKeyboardLayerFiller {
    static std::shared_ptr<WsKeyboardLayer> fillerLayer(const QString& label = {})
    {
        return WsKeyboardLayer::layerWithNameColor(label, QColor::fromRgbF(0.3F, 0.3F, 0.3F, 0.5F));
    }
};

struct WsKeyboardLayerFillerWithLabel {
    static std::shared_ptr<WsKeyboardLayer> fillerLayer()
    {
        return WsKeyboardLayerFiller::fillerLayer(QCoreApplication::translate("WsPKBPlugin", "Keyboard Layers"));
    }
};
