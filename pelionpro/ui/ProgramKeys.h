// Keeps the program's shortcuts (such as Panic) working while the pointer is over a plug-in's own window: the X server
// sends keys to the window under the pointer if that is inside the focused window.
#pragma once

#include <QAction>
#include <array>
#include <set>
#include <vector>

#include "frameworks/KxCore/ui/JxKeyCodeConverter.h"

class QWidget;

// Page turners send these. During a performance they step through the patches, also while a plug-in's window is active.
constexpr std::array pedalKeys {
    Qt::Key_PageUp, Qt::Key_PageDown, Qt::Key_Up, Qt::Key_Down, Qt::Key_Left, Qt::Key_Right};

// Keys that the program needs without Ctrl, Alt or Meta while one of these exists, for instance to end learning. Main
// thread only.
class NeededKeys {
public:
    explicit NeededKeys(const std::vector<KeyCode>& keys) : m_keys(keys) { s_all.insert(keys.begin(), keys.end()); }
    ~NeededKeys()
    {
        for (const auto key : m_keys)
            s_all.erase(s_all.find(key));
    }
    NeededKeys(const NeededKeys&) = delete;
    NeededKeys& operator=(const NeededKeys&) = delete;

    static const std::multiset<KeyCode>& all() { return s_all; }

private:
    static std::multiset<KeyCode> s_all;
    const std::vector<KeyCode> m_keys;
};

// Redirects the shortcuts of `actions` from all X windows inside `view` (which must have a native window) to the
// program, the needed keys, and during a performance the pedal's keys. Other keys without Ctrl, Alt or Meta stay with
// the plug-in, and so do clipboard shortcuts, which text fields need. Call it again when one of these conditions has
// changed, and after the keyboard layout may have changed.
void takeProgramKeys(const QWidget& view, const QList<QAction*>& actions);
