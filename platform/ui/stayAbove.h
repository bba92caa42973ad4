#pragma once

class QWidget;

// Keeps `window` above `other`, like a dialog, and minimises both together. Null ends this. `window` may be shown
// later; `other` must have been shown before.
void stayAbove(QWidget& window, const QWidget* other);

// Calls stayAbove(), then shows the window with the keyboard focus. The first time, centres it over `other`, because
// desktops would put it into a corner, over the menus.
void openAbove(QWidget& window, const QWidget* other);
