/*
 * Implements a frameless panel whose position both the client and the user can change. Positions
 * set by the program go through place(), which remembers them, so that moveEvent() can tell them
 * from the user's and report only the latter. Vertical positions are turned round on the way in
 * and out, because Qt counts them downwards.
 */
#include "progress/Tallyman/TallymanWindow.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>
#include <algorithm>

#include "platform/model/observing/NotificationCenter.h"
#include "progress/KxToolKit/KxTkProgressGroup.h"

namespace {

constexpr int panelWidth = 360;

QRect mainScreen() { return QGuiApplication::primaryScreen()->geometry(); }

// Converts a y coordinate between upwards (from the bottom) and downwards (from the top).
double turned(double y) { return mainScreen().y() + mainScreen().height() - y; }

bool isOnAScreen(const std::function<bool(const QRect& screen)>& contains)
{
    return std::ranges::any_of(
        QGuiApplication::screens(), [&](const QScreen* screen) { return contains(screen->geometry()); });
}

}  // namespace

TallymanWindow::TallymanWindow()
    : QFrame(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus)
{
    setWindowTitle(tr("Progress"));
    setFrameStyle(QFrame::Panel | QFrame::Raised);
    setAttribute(Qt::WA_ShowWithoutActivating);
    (new QVBoxLayout(this))->setContentsMargins(0, 0, 0, 0);
    setContentHeight(60);
    positionWindow();
}

void TallymanWindow::setContentView(QWidget* view) { layout()->addWidget(view); }

void TallymanWindow::setContentHeight(int height) { setFixedSize(panelWidth, height + 2 * frameWidth()); }

void TallymanWindow::place(QPoint upperLeft)
{
    // Several positions can be on their way at once, for example after a new x and a new y, so one
    // remembered position would not be enough.
    if (!m_placedAt.contains(upperLeft))
        m_placedAt.append(upperLeft);
    move(upperLeft);
}

void TallymanWindow::positionWindow()
{
    const auto screen = mainScreen();
    place(screen.topLeft() + QPoint(screen.width() - width(), screen.height() - height()) / 2);
}

void TallymanWindow::moveLeftEdgeTo(double x)
{
    const auto screen = mainScreen();
    const bool isThere = isOnAScreen([&](const QRect& any) { return x >= any.x() && x < any.x() + any.width(); });
    // An x outside of all screens centres the panel: on a main screen 1600 wide, at (1600 - 360) /
    // 2 = 620.
    place({isThere ? int(x) : screen.x() + (screen.width() - width()) / 2, pos().y()});
}

void TallymanWindow::moveLowerEdgeTo(double y)
{
    const auto screen = mainScreen();
    const double edge = turned(y);
    const bool isThere = isOnAScreen([&](const QRect& any) { return edge > any.y() && edge <= any.y() + any.height(); });
    // Qt wants the upper edge, so the height is subtracted. On a main screen 1000 high that starts
    // at 0, y = 200 puts the lower edge at 800.
    place({pos().x(), isThere ? int(edge) - height() : screen.y() + int(0.4 * screen.height())});
}

void TallymanWindow::activate()
{
    setTakesKeyboard(true);
    raise();
    activateWindow();
}

void TallymanWindow::setTakesKeyboard(bool doesTake)
{
    // There is no window handle before the native window exists.
    if (auto* window = windowHandle())
        window->setFlag(Qt::WindowDoesNotAcceptFocus, !doesTake);
}

void TallymanWindow::showEvent(QShowEvent* event)
{
    // Takes back what an earlier activate() has allowed, so that the panel never appears with the
    // focus.
    setTakesKeyboard(false);
    QFrame::showEvent(event);
}

// The user cannot close the window; it closes with its last bar.
void TallymanWindow::closeEvent(QCloseEvent* event) { event->ignore(); }

void TallymanWindow::mousePressEvent(QMouseEvent*)
{
    activate();
    windowHandle()->startSystemMove();
}

void TallymanWindow::keyPressEvent(QKeyEvent* event)
{
    const bool isPeriod = event->key() == Qt::Key_Period && event->modifiers() == Qt::ControlModifier;
    if (isPeriod || event->matches(QKeySequence::Cancel))
        cancelOperation();
    else
        QFrame::keyPressEvent(event);
}

void TallymanWindow::cancelOperation()
{
    // Names no bar, since the keys apply to the whole window; the receiver has to choose one.
    NotificationCenter::defaultCenter().post(KxTkProgressAbortNotification, this, {});
}

void TallymanWindow::moveEvent(QMoveEvent* event)
{
    QFrame::moveEvent(event);
    if (!isVisible() || m_placedAt.contains(pos()))
        return;
    // After a move by the user the remembered positions are outdated. If they stayed, dragging the
    // panel back to one of them would go unreported.
    m_placedAt.clear();
    if (didMove)
        didMove(QPointF(pos().x(), turned(pos().y())));
}
