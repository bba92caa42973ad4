// Keeps the program's shortcuts (such as Panic) working while the pointer is over a plug-in's own window: the X server
// sends keys to the window under the pointer if that is inside the focused window.
#pragma once

#include <QAction>

class QWidget;

// Redirects the shortcuts of `actions` from all X windows inside `view` (which must have a native window) to the
// program. Shortcuts without Ctrl, Alt or Meta stay with the plug-in, and so do clipboard shortcuts, which text fields
// need. Call it again after the keyboard layout may have changed.
void takeProgramKeys(const QWidget& view, const QList<QAction*>& actions);
