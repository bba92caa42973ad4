/*
 * Places windows over others and decides whether they get the keyboard focus. openAbove ties a
 * window to another, places it and activates it; showBeside shows a dialog that refuses the focus,
 * and enterMessage later finds that dialog by the same window flag and lifts the refusal.
 */
#include "platform/ui/stayAbove.h"

#include <QApplication>
#include <QDialog>
#include <QScreen>
#include <QTimer>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <chrono>

#include "platform/ui/ClearedScreen.h"

void stayAbove(QWidget& window, const QWidget* other)
{
    // Qt does not keep ordinary windows above other windows.
    if (window.windowType() == Qt::Window && !window.isVisible())
        window.setWindowFlag(Qt::Dialog);
    window.winId();  // creates the native window
    window.windowHandle()->setTransientParent(other ? other->window()->windowHandle() : nullptr);
}

void placeAbove(QWidget& window, const QWidget& other)
{
    // A window that was moved keeps its place as long as its centre lies on some screen.
    if (window.testAttribute(Qt::WA_Moved) && QGuiApplication::screenAt(window.frameGeometry().center()))
        return;
    const auto place = other.window()->geometry().center() - window.rect().center();
    const auto screen = other.screen()->availableGeometry().topLeft();
    // A window larger than the other would begin left of the screen or above it; this keeps its
    // top left corner, and so its title, in reach.
    window.move(std::max(place.x(), screen.x()), std::max(place.y(), screen.y()));
}

void openAbove(QWidget& window, const QWidget* other)
{
    stayAbove(window, other);
    if (other)
        placeAbove(window, *other);
    window.show();
    window.raise();
    window.activateWindow();
}

void showBeside(QDialog& message)
{
    message.setAttribute(Qt::WA_ShowWithoutActivating);
    message.setWindowFlag(Qt::WindowDoesNotAcceptFocus);
    message.setModal(false);
    if (!QApplication::activeModalWidget())
        return ClearedScreen::show(message);
    constexpr std::chrono::milliseconds pause(100);  // not all dialogs tell when they end
    // Looks again after each pause. The message is the timer's context, so the wait ends if it is
    // deleted.
    QTimer::singleShot(pause, &message, [&message] { showBeside(message); });
}

bool enterMessage()
{
    const auto windows = QApplication::topLevelWidgets();
    const auto message = std::ranges::find_if(windows, [](const auto* window) {
        return window->isVisible() && qobject_cast<const QDialog*>(window)
            && window->windowFlags().testFlag(Qt::WindowDoesNotAcceptFocus);
    });
    if (message == windows.end())
        return false;
    (*message)->windowHandle()->setFlag(Qt::WindowDoesNotAcceptFocus, false);  // the widget's setter would hide it
    (*message)->activateWindow();
    return true;
}
