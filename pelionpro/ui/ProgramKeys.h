// Keeps the program's shortcuts (such as Panic) working while the pointer is over a plug-in's own window: the X server
// sends keys to the window under the pointer if that is inside the focused window.
#pragma once

#include <QAction>
#include <array>

class QWidget;

// Page turners send these. During a performance they step through the patches, also while a plug-in's window is active.
constexpr std::array pedalKeys {
    Qt::Key_PageUp, Qt::Key_PageDown, Qt::Key_Up, Qt::Key_Down, Qt::Key_Left, Qt::Key_Right};

// Redirects the shortcuts of `actions` from all X windows inside `view` (which must have a native window) to the
// program, and during a performance the pedal's keys. Other keys without Ctrl, Alt or Meta stay with the plug-in, and
// so do clipboard shortcuts, which text fields need. Call it again when a performance begins or ends, and after the
// keyboard layout may have changed.
void takeProgramKeys(const QWidget& view, const QList<QAction*>& actions);
