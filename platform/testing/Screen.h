// For tests of windows: waits for them, and compares the screen with what a window would draw now. Such tests run under
// Xvfb and link Qt6::Test.
#pragma once

#include <gtest/gtest.h>

#include <QPainter>
#include <QScreen>
#include <QTest>
#include <QWidget>
#include <QWindow>
#include <cstdlib>

#include "platform/testing/Eventually.h"

// Processes everything that follows from the test's last step: delayed calls, layout, painting, and the window system's
// responses.
inline void settle()
{
    for (int turn = 0; turn < 4; ++turn) {
        deliverEvents();
        QGuiApplication::sync();
        QTest::qWait(1);
    }
}

// Qt's own functions for these two give up after five seconds.
[[nodiscard]] inline bool becomesVisible(QWidget& window)
{
    return eventually([&] { return window.windowHandle() && window.windowHandle()->isExposed(); });
}

// Waits until the window is visible and has the keyboard focus.
[[nodiscard]] inline bool becomesActive(QWidget& window)
{
    const auto* handle = window.windowHandle();
    const bool isActive = handle && eventually([&] { return handle->isExposed() && handle->isActive(); });
    settle();
    return isActive;
}

// Shows the widget as a window and waits until it is visible and has the keyboard focus.
inline void showOnScreen(QWidget& window)
{
    window.move(0, 0);
    window.show();
    window.activateWindow();
    ASSERT_TRUE(becomesActive(window));
}

inline QImage screenOf(QWidget& widget)
{
    auto* window = widget.window();
    const auto pixels = window->screen()->grabWindow(window->winId()).toImage();
    const QRect frame(widget.mapTo(window, QPoint()), widget.size());
    return pixels.copy(QRect(frame.topLeft() * pixels.devicePixelRatio(), frame.size() * pixels.devicePixelRatio()))
        .convertToFormat(QImage::Format_RGB32);
}

// Succeeds if the screen equals a full repaint of the widget. Fails if a change was not followed by update() of the
// widget or the affected child.
inline testing::AssertionResult isUpToDate(QWidget& widget)
{
    settle();
    const auto shown = screenOf(widget);
    QImage fresh(shown.size(), QImage::Format_RGB32);
    fresh.setDevicePixelRatio(widget.devicePixelRatio());
    widget.render(&fresh);
    QRect differing;
    for (int y = 0; y < shown.height(); ++y) {
        for (int x = 0; x < shown.width(); ++x) {
            const auto a = shown.pixel(x, y);
            const auto b = fresh.pixel(x, y);
            // Tolerance: the edges of a partly redrawn area may be rounded differently.
            if (std::abs(qRed(a) - qRed(b)) + std::abs(qGreen(a) - qGreen(b)) + std::abs(qBlue(a) - qBlue(b)) > 6)
                differing |= QRect(x, y, 1, 1);
        }
    }
    if (differing.isEmpty())
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "The screen shows an old picture in x " << differing.left() << " to "
                                       << differing.right() << ", y " << differing.top() << " to "
                                       << differing.bottom();
}

inline namespace platform_testing {

// Simulates the mouse at a screen position, so events go to whatever is in front: menus, overlays, dialogs. `at` is a
// point in the widget's coordinates.
struct Mouse {
    QWidget& widget;

    void press(QPoint at, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mousePress(window(), Qt::LeftButton, modifiers, inWindow(at));
    }
    void move(QPoint at) { QTest::mouseMove(window(), inWindow(at)); }
    void release(QPoint at) { QTest::mouseRelease(window(), Qt::LeftButton, {}, inWindow(at)); }
    void click(QPoint at, Qt::KeyboardModifiers modifiers = {})
    {
        press(at, modifiers);
        release(at);
    }
    void doubleClick(QPoint at) { QTest::mouseDClick(window(), Qt::LeftButton, {}, inWindow(at)); }

private:
    QWindow* window() const { return widget.window()->windowHandle(); }
    QPoint inWindow(QPoint at) const { return widget.mapTo(widget.window(), at); }
};

}  // namespace platform_testing
