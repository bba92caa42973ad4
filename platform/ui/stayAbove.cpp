#include "platform/ui/stayAbove.h"

#include <QWidget>
#include <QWindow>

void stayAbove(QWidget& window, const QWidget* other)
{
    window.winId();  // makes the native window
    window.windowHandle()->setTransientParent(other ? other->window()->windowHandle() : nullptr);
}
