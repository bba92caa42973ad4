#pragma once

class QWidget;

// Keeps the window above another one, as a dialog does, and minimises it with that. None lets it go. The window can be
// shown later; the other one must have been.
void stayAbove(QWidget& window, const QWidget* other);

// Shows it there, in front and with the keyboard; the first time in the middle of the other one, as desktops put such
// windows into a corner, over the menus.
void openAbove(QWidget& window, const QWidget* other);
