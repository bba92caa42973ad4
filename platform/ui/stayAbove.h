#pragma once

class QDialog;
class QWidget;

// Keeps `window` above `other`, like a dialog, and minimises both together. Null ends this. `window` may be shown
// later; `other` must have been shown before.
void stayAbove(QWidget& window, const QWidget* other);

// Calls stayAbove(), then shows the window with the keyboard focus. The first time, centres it over `other`, because
// desktops would put it into a corner, over the menus.
void openAbove(QWidget& window, const QWidget* other);

// Shows a message that has come without a user action. It never takes the keyboard focus, and blocks no other window.
// It waits while a ClearedScreen keeps windows off the screen, and while a modal dialog is open, which it would cover
// without taking clicks.
void showBeside(QDialog& message);
