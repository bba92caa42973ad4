// The grey layers with which a keyboard shows in layout mode how high its layer display is. The top row has the label.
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
