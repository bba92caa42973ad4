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
// program, during a performance the pedal's keys, and Escape while the program needs it. Other keys without Ctrl, Alt
// or Meta stay with the plug-in, and so do clipboard shortcuts, which text fields need. Call it again when one of these
// conditions has changed, and after the keyboard layout may have changed.
void takeProgramKeys(const QWidget& view, const QList<QAction*>& actions);

// The program needs Escape while one of these exists, for instance to end learning. Main thread only.
class EscapeNeeded {
public:
    EscapeNeeded() { ++s_count; }
    ~EscapeNeeded() { --s_count; }
    EscapeNeeded(const EscapeNeeded&) = delete;
    EscapeNeeded& operator=(const EscapeNeeded&) = delete;

    static bool isTrue() { return s_count > 0; }

private:
    static int s_count;
};
