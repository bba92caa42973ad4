#include "platform/ui/stayAbove.h"

#include <QApplication>
#include <QDialog>
#include <QScreen>
#include <QWidget>
#include <QWindow>
#include <algorithm>

#include "platform/ui/ClearedScreen.h"

void stayAbove(QWidget& window, const QWidget* other)
{
    // Qt does not keep ordinary windows above other windows.
    if (window.windowType() == Qt::Window && !window.isVisible())
        window.setWindowFlag(Qt::Dialog);
    window.winId();  // creates the native window
    window.windowHandle()->setTransientParent(other ? other->window()->windowHandle() : nullptr);
}

void openAbove(QWidget& window, const QWidget* other)
{
    stayAbove(window, other);
    if (other && !window.testAttribute(Qt::WA_Moved)) {
        const auto place = other->window()->geometry().center() - window.rect().center();
        const auto screen = other->screen()->availableGeometry().topLeft();
        window.move(std::max(place.x(), screen.x()), std::max(place.y(), screen.y()));
    }
    window.show();
    window.raise();
    window.activateWindow();
}

void showBeside(QDialog& message)
{
    message.setAttribute(Qt::WA_ShowWithoutActivating);
    message.setWindowFlag(Qt::WindowDoesNotAcceptFocus);
    message.setModal(false);
    const auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (!dialog)
        return ClearedScreen::show(message);
    const auto showLater = [&message] { showBeside(message); };
    QObject::connect(dialog, &QDialog::finished, &message, showLater, Qt::QueuedConnection);
}
