// The colours that the user chooses from, and those that things have before the user has chosen. Main thread only.
#pragma once

#include <QColor>
#include <QList>

#include "platform/ui/ColorWell.h"

class WsColorSource {
public:
    // Colour types: 0 screen controls, 1 channels and keyboard layers, 2 labels of screen controls.

    // The preset colours of a type, with an invalid colour for each separator.
    static QList<QColor> menuColorsForType(int type);
    // The position of the colour in that list, the last one if it stands there twice, or 255.
    static int tagForColorWithType(const QColor& color, int type);
    static QColor defaultColorForType(int type);
    // Both, for the colour field of a form.
    static ColorChoices choicesForType(int type) { return {menuColorsForType(type), defaultColorForType(type)}; }
    // Eight colours that new keyboard layers take in turn; none when there are fewer presets.
    static QList<QColor> defaultLayerColors();

    // A lighter and stronger shade, or with a negative amount a darker and duller one. Always opaque.
    static QColor modifiedColorForColor(const QColor& color, float amount = 1);
    static QColor defaultTextObjectBackgroundColor() { return QColor::fromRgbF(0.082353F, 0.082353F, 0.082353F); }
};
