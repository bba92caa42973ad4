#include "platform/ui/returnKeyboard.h"

#include <QApplication>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <chrono>

namespace {

bool isClosed(const QWindow* window) { return !window || !window->isVisible(); }

// The modal dialog that blocks this window, or null.
QWindow* dialogBlocking(const QWindow& window)
{
    auto* dialog = QGuiApplication::modalWindow();
    if (!dialog || dialog == &window || dialog->isAncestorOf(&window, QWindow::IncludeTransients))
        return nullptr;
    const bool blocksAll = dialog->modality() == Qt::ApplicationModal;
    return blocksAll || window.isAncestorOf(dialog, QWindow::IncludeTransients) ? dialog : nullptr;
}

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
        activateWidget();
        if (auto* dialog = dialogBlocking(*window))
            return dialog->requestActivate();
        const bool hasWindowClosed = !m_windows.isEmpty() && isClosed(m_windows.last());
        m_windows.removeIf(isClosed);
        const auto last = m_windows.isEmpty() ? nullptr : m_windows.last();
        if (hasWindowClosed && last && last != window && window->isAncestorOf(last, QWindow::IncludeTransients)
            && !QGuiApplication::modalWindow())
            return last->requestActivate();
        m_windows.removeOne(window);
        m_windows.append(window);
        connect(window, &QWindow::visibleChanged, this, &KeyboardHistory::visibilityDidChange, Qt::UniqueConnection);
    }

    // Qt overlooks a window that gets the focus while a pop-up is open, such as the names that a file dialog suggests,
    // which can stay for a moment when the dialog has closed. No widget would get keys then.
    void activateWidget()
    {
        if (const auto* popUp = QApplication::activePopupWidget()) {
            connect(popUp->windowHandle(), &QWindow::visibleChanged, this, &KeyboardHistory::activateWidget,
                Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
            return;
        }
        const auto* window = QGuiApplication::focusWindow();
        if (!window || QApplication::activeWindow())
            return;
        for (auto* widget : QApplication::topLevelWidgets())
            if (widget->windowHandle() == window)
                QApplication::setActiveWindow(widget);
    }

    void visibilityDidChange()
    {
        constexpr auto timeForWindowManager = std::chrono::milliseconds(200);
        if (const auto* window = QGuiApplication::focusWindow(); window && isClosed(window))
            QTimer::singleShot(timeForWindowManager, this, &KeyboardHistory::returnLostKeyboard);
    }

    // The window manager may have chosen a window that takes no keys. A window that is minimised or on another desktop
    // stays there.
    void returnLostKeyboard()
    {
        const auto last = std::find_if_not(m_windows.rbegin(), m_windows.rend(), isClosed);
        if (isClosed(QGuiApplication::focusWindow()) && !QGuiApplication::modalWindow() && last != m_windows.rend()
            && (*last)->isExposed())
            (*last)->requestActivate();
    }

    QList<QPointer<QWindow>> m_windows;  // in the order in which they had the keyboard
};

}  // namespace

void returnKeyboardAfterDialogs(QGuiApplication& application) { new KeyboardHistory(application); }
