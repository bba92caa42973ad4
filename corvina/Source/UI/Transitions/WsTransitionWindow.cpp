/*
 * Takes the picture in the constructor and paints it unchanged; only the opacity of the window
 * changes, by a timer that fadeOut() starts. A filter on the parent's events moves the overlay
 * along and closes it when the parent is hidden. close() leads to closeEvent(), which stops the
 * timer and tells the owner.
 */
#include "corvina/Source/UI/Transitions/WsTransitionWindow.h"

#include <QEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvina/Source/UI/Transitions/WsSnapshot.h"

namespace {

constexpr std::chrono::milliseconds fadeInterval(50);
// From full opacity, four steps of 50 ms: 0.75, 0.5, 0.25 and 0, so the overlay closes after about
// 200 ms.
constexpr double fadeStep = 0.25;

}  // namespace

// A separate window, because no widget can cover the stage, which is not drawn by Qt.
WsTransitionWindow::WsTransitionWindow(QWidget& window)
    : QWidget(&window, Qt::Tool | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint | Qt::WindowDoesNotAcceptFocus),
      m_image(snapshotOf(window))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_ShowWithoutActivating);
    setFixedSize(window.size());
    followWindow();
    window.installEventFilter(this);
    m_timer.setInterval(fadeInterval);
    m_timer.callOnTimeout(this, &WsTransitionWindow::updateFade);
}

void WsTransitionWindow::fadeOut()
{
    // A second call goes on from the present opacity: 0.5 is read back as 127/255, about 0.498,
    // and rounds to 0.5.
    m_alpha = std::round(windowOpacity() * 100) / 100;  // Qt keeps it in 255ths
    m_timer.start();
}

void WsTransitionWindow::updateFade()
{
    m_alpha = std::max(m_alpha - fadeStep, 0.0);
    setWindowOpacity(m_alpha);
    if (m_alpha == 0)
        close();
}

void WsTransitionWindow::followWindow() { move(parentWidget()->mapToGlobal(QPoint())); }

bool WsTransitionWindow::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Move)
        followWindow();
    else if (event->type() == QEvent::Hide)
        close();
    return false;
}

void WsTransitionWindow::closeEvent(QCloseEvent*)
{
    m_timer.stop();
    emit closed();
}

void WsTransitionWindow::paintEvent(QPaintEvent*) { QPainter(this).drawPixmap(0, 0, m_image); }
