#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"

#include <QEvent>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QVBoxLayout>
#include <QWindow>

#include "corvina/Source/Keyboard/WsNewKeyboardView.h"

namespace {

constexpr int octave = 7;  // white keys
constexpr int leastNumKeys = 5 * octave;
constexpr int firstKey = 4 * octave;  // C2

}  // namespace

WsNewKeyboardWindowController::WsNewKeyboardWindowController()
    : WindowController(std::make_unique<QWidget>(nullptr, Qt::Tool | Qt::WindowDoesNotAcceptFocus)),
      m_keyboardView(new WsNewKeyboardView)
{
    window()->setWindowTitle(tr("Keyboard"));
    auto* scroller = new QScrollArea;
    scroller->setFrameShape(QFrame::NoFrame);
    scroller->setWidget(m_keyboardView);
    scroller->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroller->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    const int keyWidth = m_keyboardView->whiteKeyWidth();
    scroller->horizontalScrollBar()->setSingleStep(octave * keyWidth);
    scroller->setFixedHeight(m_keyboardView->height() + scroller->horizontalScrollBar()->sizeHint().height());
    scroller->setMinimumWidth(leastNumKeys * keyWidth);
    scroller->setMaximumWidth(m_keyboardView->width());

    auto* layout = new QVBoxLayout(window());
    layout->setContentsMargins(15, 12, 16, 8);
    layout->addWidget(scroller);
    window()->resize(window()->minimumSizeHint());
    layout->activate();
    scroller->horizontalScrollBar()->setValue(firstKey * keyWidth);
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
        window()->move(frame.center().x() - window()->width() / 2, frame.bottom() - window()->height() - 40);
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
