// The colours that the user can choose from, and the default colours. They are read from support files, and again for
// each concert, which can have files of its own. Main thread only, except for the default colours.
#pragma once

#include <QColor>
#include <QCoreApplication>
#include <QList>

class WsColorSource {
    Q_DECLARE_TR_FUNCTIONS(WsColorSource)
public:
    // Colour types: of screen controls, of channels and keyboard layers, and of the labels of screen controls.
    enum : int { objectColors, channelColors, labelColors };
    // The tags of a colour menu. The tag of a preset is its index in the list.
    enum : int { customColorTag = 255, customizeTag = 256, defaultTag = 511 };

    // The preset colours of a type, with an invalid colour for each separator.
    static QList<QColor> menuColorsForType(int type);
    // The index of the colour in that list, the last one if it is there twice; or customColorTag.
    static int tagForColorWithType(const QColor& color, int type);
    // Always a valid colour, whatever the file contains. Any thread; other threads get the colour that the main thread
    // has read last.
    static QColor defaultColorForType(int type);
    // The stored colour of a screen control, or the default if it has none. Any thread.
    static QColor objectColorFrom(const QVariant& stored = {});
    // Eight colours that new keyboard layers use in turn; empty if there are fewer presets.
    static QList<QColor> defaultLayerColors();

    // A lighter and more saturated shade; with a negative amount a darker and less saturated one. Always opaque.
    static QColor modifiedColorForColor(const QColor& color, float amount = 1);
    static QColor defaultTextObjectBackgroundColor() { return QColor::fromRgbF(0.082353F, 0.082353F, 0.082353F); }
};
