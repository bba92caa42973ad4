// The X server sends a key to the window under the pointer when that lies inside the window with the focus. A plug-in's
// own window would so keep the program's keys to itself, Panic among them.
#pragma once

#include <QAction>

class QWidget;

// Has the shortcuts of `actions` reach the program from all X windows inside `view`, which has a window of its own.
// Those without Ctrl, Alt or Meta stay with the plug-in, and so do the keys for the clipboard, which text fields need.
// To be called again when the layout of the keyboard may have changed.
void takeProgramKeys(const QWidget& view, const QList<QAction*>& actions);
