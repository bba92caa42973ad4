// The shared colour panel. It belongs to the widget that opened it last, and is greyed while that is hidden or
// disabled. Main thread only.
#pragma once

#include <functional>

class QColor;
class QWidget;

class ColorPanel {
public:
    // Opens the panel with that colour. `take` is called for each change by the user, until the owner is destroyed or
    // another widget opens the panel.
    static void open(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take);
    // Call it when a widget appears: if the panel was opened for a widget with the same accessible name that is no
    // longer shown, such as that of an inspector which is replaced in the same moment, this one becomes its owner.
    static void goOn(QWidget* owner, std::function<QColor()> color, std::function<void(const QColor&)> take);
    // Updates the displayed colour if `owner` owns the panel. Does not call `take`.
    static void showColor(const QWidget* owner, const QColor& color);
    // If the user is about to click a colour on the screen ("Pick Screen Color"), that click has no effect any more.
    static void cancelPicking();
    static void close();
    // Whether the widget is part of the panel.
    static bool contains(const QWidget* widget);
};
