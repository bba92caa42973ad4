/*
 * Shows a window with a picture and a status line while the program starts. showStartUpWindow
 * builds the window once and waits until it is on the screen; setStatusString then paints each
 * text immediately, without relying on the event loop. A click or a key closes the window early.
 */
#include "corvina/Source/Controllers/Help/WsSplashPanel.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDeadlineTimer>
#include <QEvent>
#include <QScreen>
#include <QWindow>

#include "corvina/Source/Controllers/Help/WsSplashView.h"

namespace {

// Anything painted before the window is exposed would be lost.
void waitUntilExposed(const QWidget& window)
{
    // Gives up after half a second, so that start-up goes on even if the window is never exposed.
    // The window must have been shown before, as it has no window handle until then.
    const QDeadlineTimer longest(std::chrono::milliseconds(500));
    while (!window.windowHandle()->isExposed() && !longest.hasExpired())
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::ExcludeSocketNotifiers, 10);
}

}  // namespace

WsSplashWindow::WsSplashWindow() : QWidget(nullptr, Qt::SplashScreen | Qt::FramelessWindowHint)
{
    setAttribute(Qt::WA_QuitOnClose, false);
    setAttribute(Qt::WA_ShowWithoutActivating);
}

bool WsSplashWindow::event(QEvent* event)
{
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress)
        close();
    // A key press counts as handled and goes no further, while a mouse press still gets the
    // default treatment.
    return event->type() == QEvent::KeyPress || QWidget::event(event);
}

void WsSplashPanel::showStartUpWindow()
{
    if (!m_window) {
        m_window = std::make_unique<WsSplashWindow>();
        m_statusField = new QLabel;
        m_statusField->setContentsMargins(12, 6, 12, 6);
        auto* layout = new QVBoxLayout(m_window.get());
        layout->setContentsMargins({});
        layout->setSpacing(0);
        layout->addWidget(new WsSplashView(false));
        layout->addWidget(new WsSplashSeparator);
        layout->addWidget(m_statusField);
        m_window->setFixedSize(layout->sizeHint());
        // The size must be fixed first, as the centre depends on it. On an area of 1920 x 1040 at
        // the origin, a window of 400 x 300 moves to 959 - 199 = 760 and 519 - 149 = 370.
        m_window->move(m_window->screen()->availableGeometry().center() - m_window->rect().center());
        m_window->show();
        waitUntilExposed(*m_window);
    }
    setStatusString(QCoreApplication::translate("WsSplashPanel", "Initializing..."));
}

void WsSplashPanel::setStatusString(const QString& status)
{
    // A status that arrives while the window is not shown is dropped.
    if (!isShown())
        return;
    m_statusField->setText(status);
    // An ordinary update would wait for the event loop, which may not run again until start-up is
    // over.
    m_statusField->repaint();
}
