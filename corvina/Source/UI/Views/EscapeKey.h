// Calls a function when the user presses Escape in any window, and keeps the key from that window. Escape still closes
// menus and dialogs as usual, and discards what is being typed. Main thread only.
#pragma once

#include <QObject>
#include <functional>

#include "pelionpro/ui/ProgramKeys.h"

class EscapeKey : public QObject {
public:
    // The function may destroy this object.
    explicit EscapeKey(std::function<void()> pressed);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    const std::function<void()> m_pressed;
    bool m_keyIsForMenu = false;
    const NeededKeys m_neededKeys {{KeyCode::Escape}};  // also while the pointer is on a plug-in's own window
};
