// The colours that the user chooses from, and those that things have before the user has chosen. Main thread only.
#pragma once

#include <QColor>
#include <QCoreApplication>
#include <QList>
#include <memory>

#include "platform/ui/Picture.h"

class QAction;
class QMenu;

class WsColorSource {
    Q_DECLARE_TR_FUNCTIONS(WsColorSource)
public:
    // Colour types: of screen controls, of channels and keyboard layers, and of the labels of screen controls.
    enum : int { objectColors, channelColors, labelColors };
    // The tags of a colour menu, beside those of the presets, which are their positions in the list.
    enum : int { customColorTag = 255, customizeTag = 256, defaultTag = 511 };

    // The preset colours of a type, with an invalid colour for each separator. They are read from a support file, once.
    static QList<QColor> menuColorsForType(int type);
    // The position of the colour in that list, the last one if it stands there twice, or customColorTag.
    static int tagForColorWithType(const QColor& color, int type);
    // Always a valid colour, whatever the file holds.
    static QColor defaultColorForType(int type);
    // Eight colours that new keyboard layers take in turn; none when there are fewer presets.
    static QList<QColor> defaultLayerColors();

    // ---- Menus: UI/Menus ----

    // A new menu of the presets, "Default" and "Customize...". WsColorPopUp shows it and acts on the choice.
    static std::unique_ptr<QMenu> colorMenuForType(int type);
    // The same, with an item of its own for a colour that is no preset.
    static std::unique_ptr<QMenu> colorMenuWithCustomColorForType(const QColor& color, int type);
    // Invalid for the items that have a title in place of a chip.
    static QColor colorOfItem(const QAction& item);
    static Picture colorChipWithColorForType(const QColor& color, int type);

    // ---- Shades ----

    // A lighter and stronger shade, or with a negative amount a darker and duller one. Always opaque.
    static QColor modifiedColorForColor(const QColor& color, float amount = 1);
    static QColor defaultTextObjectBackgroundColor() { return QColor::fromRgbF(0.082353F, 0.082353F, 0.082353F); }
};
