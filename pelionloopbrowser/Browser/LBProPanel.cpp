#include "pelionloopbrowser/Browser/LBProPanel.h"

#include <QCoreApplication>
#include <QHideEvent>
#include <QKeyEvent>

// Qt itself finds the keys of the parent's menus, as this is a tool window.
void LBProPanel::keyPressEvent(QKeyEvent* event)
{
    switch (event->key()) {
    case Qt::Key_Left:
    case Qt::Key_Right:
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
    case Qt::Key_Home:
    case Qt::Key_End: return;  // at the end of a list; in the program, these keys could select another sound
    default: break;
    }
    if (parentWidget())
        QCoreApplication::sendEvent(parentWidget()->window(), event);
    else
        QWidget::keyPressEvent(event);
}

void LBProPanel::hideEvent(QHideEvent* event)
{
    QWidget::hideEvent(event);
    if (!event->spontaneous())  // as when the desktop minimizes it
        emit closed();
}
