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

// The window from which a pop-up was opened, or null.
const QWidget* openerOf(const QWidget& popUp)
{
    const QWidget* opener = &popUp;
    while (opener && opener->windowType() == Qt::Popup)
        opener = opener->parentWidget() ? opener->parentWidget()->window() : nullptr;
    return opener;
}

// A menu that stays open above another window would change what the user no longer sees.
void closePopUpsOfOthers(const QWidget& front)
{
    for (auto* popUp = QApplication::activePopupWidget(); popUp; popUp = QApplication::activePopupWidget()) {
        const auto* opener = openerOf(*popUp);
        if (!opener || opener == &front || !popUp->close())
            return;
    }
}

class KeyboardHistory : public QObject {
public:
    explicit KeyboardHistory(QGuiApplication& application) : QObject(&application)
    {
        connect(&application, &QGuiApplication::focusWindowChanged, this, &KeyboardHistory::keyboardDidMove);
        application.installEventFilter(this);
    }

    // A window that is raised has been asked for. On a busy machine, the focus comes much later.
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        const auto* widget = event->type() == QEvent::ZOrderChange ? qobject_cast<QWidget*>(receiver) : nullptr;
        if (widget && widget->isWindow() && widget->windowHandle() && widget->windowType() != Qt::Popup)
            remember(widget->windowHandle());
        return false;
    }

private:
    void keyboardDidMove(QWindow* window)
    {
        if (!window || window->type() == Qt::Popup)
            return;  // a menu has the keyboard on behalf of its window
        activateWidgetOf(window);
        if (auto* dialog = dialogBlocking(*window))
            return dialog->requestActivate();
        const bool hasWindowClosed = !m_windows.isEmpty() && isClosed(m_windows.last());
        m_windows.removeIf(isClosed);
        const auto last = m_windows.isEmpty() ? nullptr : m_windows.last();
        if (hasWindowClosed && last && last != window && window->isAncestorOf(last, QWindow::IncludeTransients)
            && !QGuiApplication::modalWindow())
            return last->requestActivate();
        remember(window);
        connect(window, &QWindow::visibleChanged, this, &KeyboardHistory::visibilityDidChange, Qt::UniqueConnection);
    }

    void remember(QWindow* window)
    {
        m_windows.removeOne(window);
        m_windows.append(window);
    }

    // Qt overlooks a window that gets the focus while a pop-up is open, such as a menu or the names that a file dialog
    // suggests. Keys and commands would still go to the window before, or to none.
    static void activateWidgetOf(const QWindow* window)
    {
        const auto all = QApplication::topLevelWidgets();
        const auto found = std::ranges::find(all, window, &QWidget::windowHandle);
        const bool hasMovedOn = window != QGuiApplication::focusWindow();
        if (hasMovedOn || found == all.end() || *found == QApplication::activeWindow())
            return;
        closePopUpsOfOthers(**found);
        QApplication::setActiveWindow(*found);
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

    QList<QPointer<QWindow>> m_windows;  // in the order in which they had the keyboard or were asked for
};

}  // namespace

void returnKeyboardAfterDialogs(QGuiApplication& application) { new KeyboardHistory(application); }
