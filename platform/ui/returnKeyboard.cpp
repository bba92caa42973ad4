#include "platform/ui/returnKeyboard.h"

#include <QGuiApplication>
#include <QPointer>
#include <QWindow>

namespace {

class KeyboardHistory : public QObject {
public:
    explicit KeyboardHistory(QGuiApplication& application) : QObject(&application)
    {
        connect(&application, &QGuiApplication::focusWindowChanged, this, &KeyboardHistory::keyboardDidMove);
    }

private:
    void keyboardDidMove(QWindow* window)
    {
        if (!window || window->type() == Qt::Popup)
            return;  // a menu has the keyboard on behalf of its window
        const auto isClosed = [](const auto& other) { return !other || !other->isVisible(); };
        const bool hasWindowClosed = !m_windows.isEmpty() && isClosed(m_windows.last());
        m_windows.removeIf(isClosed);
        const auto last = m_windows.isEmpty() ? nullptr : m_windows.last();
        if (hasWindowClosed && last && last != window && window->isAncestorOf(last, QWindow::IncludeTransients)
            && !QGuiApplication::modalWindow())
            return last->requestActivate();
        m_windows.removeOne(window);
        m_windows.append(window);
    }

    QList<QPointer<QWindow>> m_windows;  // in the order in which they had the keyboard
};

}  // namespace

void returnKeyboardAfterDialogs(QGuiApplication& application) { new KeyboardHistory(application); }
