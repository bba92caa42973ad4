#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"

#include <QEvent>
#include <QVBoxLayout>
#include <QWindow>

#include "corvina/Source/Keyboard/KeyboardScrollArea.h"
#include "corvina/Source/Keyboard/WsNewKeyboardView.h"

namespace {

constexpr int leastNumKeys = 5 * 7;  // white ones, of five octaves

}  // namespace

WsNewKeyboardWindowController::WsNewKeyboardWindowController()
    : WindowController(std::make_unique<QWidget>(nullptr, Qt::Tool | Qt::WindowDoesNotAcceptFocus)),
      m_keyboardView(new WsNewKeyboardView)
{
    window()->setWindowTitle(tr("Keyboard"));
    auto* scroller = new KeyboardScrollArea(m_keyboardView);
    scroller->setMinimumWidth(leastNumKeys * m_keyboardView->whiteKeyWidth());

    auto* layout = new QVBoxLayout(window());
    layout->setContentsMargins(15, 12, 16, 8);
    layout->addWidget(scroller);
    window()->resize(window()->minimumSizeHint());
}

void WsNewKeyboardWindowController::openKeyboard(QWidget* mainWindow)
{
    if (m_mainWindow)
        m_mainWindow->removeEventFilter(this);
    m_mainWindow = mainWindow;
    if (mainWindow) {
        mainWindow->installEventFilter(this);
        window()->winId();
        window()->windowHandle()->setTransientParent(mainWindow->windowHandle());
        const auto frame = mainWindow->geometry();
        window()->move(frame.center().x() - window()->width() / 2, frame.bottom() - window()->height() - 90);
    }
    window()->show();
    window()->raise();
}

void WsNewKeyboardWindowController::closeKeyboard() { window()->close(); }

bool WsNewKeyboardWindowController::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver == m_mainWindow && event->type() == QEvent::Hide && !event->spontaneous())
        closeKeyboard();
    return WindowController::eventFilter(receiver, event);
}
