/*
 * Filters the events of the whole application, and takes an Escape that no menu, modal dialog or
 * typed text needs.
 */
#include "corvina/Source/UI/Views/EscapeKey.h"

#include <QApplication>
#include <QKeyEvent>
#include <utility>

#include "platform/ui/TextField.h"

EscapeKey::EscapeKey(std::function<void()> pressed) : m_pressed(std::move(pressed)) { qApp->installEventFilter(this); }

// Also works in plug-in windows. Escape first closes an open menu, which happens between ShortcutOverride and KeyPress.
bool EscapeKey::eventFilter(QObject* receiver, QEvent* event)
{
    if (event->type() == QEvent::ShortcutOverride && QApplication::activePopupWidget())
        m_keyIsForMenu = true;
    // A key press reaches the window before its widgets, so the function runs once per event. The
    // exchange also resets the flag for the next key.
    if (event->type() != QEvent::KeyPress || !receiver->isWindowType() || std::exchange(m_keyIsForMenu, false)
        || QApplication::activeModalWidget() || QApplication::activePopupWidget()
        || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape || hasTypedText(QApplication::focusWidget()))
        return false;
    // A copy, since the call may destroy this object together with m_pressed. Nothing after it may
    // use a member.
    const auto pressed = m_pressed;
    pressed();
    return true;
}
