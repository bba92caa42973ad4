#include "pelionloopbrowser/Browser/LBProPanel.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QKeyEvent>

// Qt itself finds the keys of the parent's menus, as this is a tool window.
void LBProPanel::keyPressEvent(QKeyEvent* event)
{
    if (parentWidget())
        QCoreApplication::sendEvent(parentWidget()->window(), event);
    else
        QWidget::keyPressEvent(event);
}

void LBProPanel::closeEvent(QCloseEvent* event)
{
    QWidget::closeEvent(event);
    emit closed();
}
