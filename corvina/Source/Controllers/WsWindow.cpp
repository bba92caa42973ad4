/*
 * Saves the frame of the window in the document as text, with two flags for the main screen and
 * the maximized state, and restores it from there. On the way back the text is parsed, a screen is
 * chosen, and the frame is fitted into the visible area of that screen. The same fitting serves
 * when a screen changes, but after a delay, and for a window that fills the screen only once it
 * has left that state. Key presses are turned into commands, and the rest go on to Qt.
 */
#include "corvina/Source/Controllers/WsWindow.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QTimer>
#include <algorithm>
#include <chrono>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "platform/ui/Commands.h"

namespace {

constexpr const char* frameKey = "Corvina Window Frame";
constexpr const char* mainScreenKey = "Corvina Window On Main Screen";
constexpr const char* maximizedKey = "Corvina Window Maximized";

// Writes position and size in the order that frameOf() reads them, such as "100 80 1200 700".
QString textOf(QRect frame)
{
    return QString("%1 %2 %3 %4").arg(frame.x()).arg(frame.y()).arg(frame.width()).arg(frame.height());
}

// Empty if the text is not a valid frame.
QRect frameOf(const QString& text)
{
    constexpr int farthest = 1 << 20;
    int numbers[4] {};
    const auto parts = text.split(' ', Qt::SkipEmptyParts);
    for (int i = 0; i < 4; ++i) {
        bool isNumber = false;
        // value() gives an empty text past the end, so "10 20 300" fails at the fourth number and
        // yields an empty frame.
        numbers[i] = parts.value(i).toInt(&isNumber);
        if (!isNumber || std::abs(numbers[i]) > farthest)
            return {};
    }
    return {numbers[0], numbers[1], numbers[2], numbers[3]};
}

QRect visibleAreaAround(QPoint origin, bool isOnMainScreen)
{
    const auto screens = QGuiApplication::screens();
    const auto found = std::ranges::find_if(
        screens, [&](const QScreen* screen) { return screen->availableGeometry().contains(origin); });
    // The flag wins over the position, so a window saved on the main screen opens on whatever
    // screen is the main one now. A position that lies on no screen leads there, too.
    const auto* screen = isOnMainScreen || found == screens.end() ? QGuiApplication::primaryScreen() : *found;
    return screen->availableGeometry();
}

}  // namespace

QRect WsWindow::correctedFrame(QRect frame, QRect visible)
{
    const bool sticksOutRight = frame.right() > visible.right();
    // Touching the upper edge counts as sticking out, since the title bar above the frame would
    // then be out of sight.
    const bool sticksOut = frame.top() <= visible.top() || frame.bottom() > visible.bottom();
    const int width = std::min(frame.width(), visible.width());
    const int height = sticksOut ? std::min(frame.height(), largestFrame(visible).height()) : frame.height();
    // A window that sticks out on the right goes to the left edge, not just as far as needed: in
    // an area 1920 wide, a frame at 1800 with width 500 moves to 0.
    const int x = sticksOutRight ? visible.left() : std::max(frame.left(), visible.left());
    // bottom() is the last row inside, hence the 1. In an area of 1920 by 1080 at 0, 0, a frame at
    // y 900 with height 400 moves to 1079 + 1 - 400 = 680.
    const int y = sticksOut ? visible.bottom() + 1 - height : frame.top();
    return {x, y, width, height};
}

QRect WsWindow::largestFrame(QRect visible)
{
    constexpr int titleBar = 32;
    return visible.adjusted(0, titleBar, 0, 0);
}

void WsWindow::correctWindowFrame(const WsDocument& document)
{
    // A text that cannot be read gives an empty frame, which counts as maximized below.
    const auto stored = frameOf(document.docValueForKey(frameKey).toString());
    const auto visible = visibleAreaAround(stored.bottomLeft(), document.docValueForKey(mainScreenKey).toBool());
    // Older concerts only have the frame. At the top there is no room for a title bar, unless the window was maximized.
    const bool wasMaximized =
        stored.isEmpty() || document.docValueForKey(maximizedKey).toBool() || stored.top() <= visible.top();
    setGeometry(wasMaximized ? largestFrame(visible) : correctedFrame(stored, visible));
    if (wasMaximized)
        setWindowState(windowState() | Qt::WindowMaximized);
}

void WsWindow::returnFromScreen(const QScreen* changed)
{
    // While the window fills the screen, geometry() is that of the whole screen; the place it will
    // go back to is normalGeometry().
    const auto place = isFullScreen() || isMaximized() ? normalGeometry() : geometry();
    if (screen() == changed || changed->geometry().intersects(place))
        returnToScreen();
}

void WsWindow::returnToScreen()
{
    constexpr auto timeForWindowManager = std::chrono::milliseconds(500);
    // The state and the screen are read when the time is over, not now. With the window as
    // context, nothing runs if it is destroyed before.
    QTimer::singleShot(timeForWindowManager, this, [this] {
        // Stays set while the window fills the screen, so that each change of state tries again.
        // The first try that finds an ordinary window clears it and corrects the frame.
        m_returnsWhenSmaller = isFullScreen() || isMaximized();
        if (!m_returnsWhenSmaller)
            setGeometry(correctedFrame(geometry(), screen()->availableGeometry()));
    });
}

void WsWindow::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::WindowStateChange && m_returnsWhenSmaller)
        returnToScreen();
    QMainWindow::changeEvent(event);
}

void WsWindow::keyPressEvent(QKeyEvent* event)
{
    if (event->isAutoRepeat())
        return;  // one press, one patch, also when the foot stays on the pedal
    switch (event->key()) {
    case Qt::Key_Left:
    case Qt::Key_Up:
    case Qt::Key_PageUp:
        Commands::send("performPreviousPatch", this);
        break;
    case Qt::Key_Right:
    case Qt::Key_Down:
    case Qt::Key_PageDown:
        Commands::send("performNextPatch", this);
        break;
    case Qt::Key_Space: Commands::send("allTogglePlayStop", this); break;
    case Qt::Key_Escape:
        Commands::send("fullScreenLeaveFullScreenMode", this);
        break;
    default:
        QMainWindow::keyPressEvent(event);
    }
}

void WsWindow::storeWindowFrame(WsDocument& document) const
{
    document.setDocValueForKey(textOf(geometry()), frameKey);
    document.setDocValueForKey(isMaximized(), maximizedKey);
    // A window that has just moved still has its former screen().
    const auto* screen = QGuiApplication::screenAt(geometry().center());
    // If the middle of the window is on no screen, there is no screen to compare, and false is
    // saved.
    document.setDocValueForKey(screen == QGuiApplication::primaryScreen(), mainScreenKey);
}
