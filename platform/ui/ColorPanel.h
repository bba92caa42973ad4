// The panel in which the user mixes a colour. There is one; it belongs to the widget that opened it last. Main thread
// only.
#pragma once

#include <functional>

class QColor;
class QWidget;

class ColorPanel {
public:
    // Shows the panel with that colour. `take` is called with each change that the user makes, as long as the owner
    // lives and keeps the panel.
    static void open(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take);
    // To be called when a widget has appeared: a panel that was opened for one of the same accessible name, which is no
    // longer shown, goes on with this one.
    static void goOn(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take);
    // Shows another colour if the panel is the owner's. It does not come back as the user's.
    static void showColor(const QWidget* owner, const QColor& color);
};
