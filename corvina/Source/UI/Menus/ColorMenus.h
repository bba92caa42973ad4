// The menus of colours, and the colour chips in them. WsColorSource has the types and tags. Main thread only.
#pragma once

#include <QColor>
#include <memory>

#include "platform/model/application/Picture.h"

class QAction;
class QMenu;

// Creates a menu of the presets, "Default" and "Customize...". WsColorPopUp shows it and handles the choice.
std::unique_ptr<QMenu> colorMenuForType(int type);
// The same, with an additional item if the colour is not a preset.
std::unique_ptr<QMenu> colorMenuWithCustomColorForType(const QColor& color, int type);
// Invalid for items that have a title in place of a colour.
QColor colorOfItem(const QAction& item);
Picture colorChipWithColorForType(const QColor& color, int type);
