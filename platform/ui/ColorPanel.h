// The shared colour picker. It belongs to the widget that opened it last. Main thread only.
#pragma once

#include <functional>

class QColor;
class QWidget;

class ColorPanel {
public:
    // Opens the panel with that colour. `take` is called for each change by the user, until the owner is destroyed or
    // another widget opens the panel.
    static void open(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take);
    // Call it when a widget has appeared: if the panel was opened for a widget with the same accessible name that is no
    // longer shown, this one becomes its owner.
    static void goOn(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take);
    // Updates the displayed colour if `owner` owns the panel. Does not call `take`.
    static void showColor(const QWidget* owner, const QColor& color);
};
