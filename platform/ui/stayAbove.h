#pragma once

class QDialog;
class QWidget;

// Keeps `window` above `other`, like a dialog, and minimises both together. Null ends this. `window` may be shown
// later; `other` must have been shown before.
void stayAbove(QWidget& window, const QWidget* other);

// Centres a window over `other` before it is shown for the first time, as desktops would put it into a corner, over the
// menus. Later it stays where the user has moved it, unless that screen has gone.
void placeAbove(QWidget& window, const QWidget& other);

// Calls both, then shows the window with the keyboard focus.
void openAbove(QWidget& window, const QWidget* other);

// Shows a message that has come without a user action. It never takes the keyboard focus, and blocks no other window.
// It waits while a ClearedScreen keeps windows off the screen, and while a modal dialog is open, which it would cover
// without taking clicks.
void showBeside(QDialog& message);

// Gives the keyboard focus to such a message, as the user has asked for it. Returns false if none is open.
bool enterMessage();
