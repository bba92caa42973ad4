#include "corvina/Source/Controllers/Focus/InterruptedTyping.h"

#include <QApplication>
#include <QKeyEvent>
#include <chrono>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/TextField.h"

namespace {

constexpr std::chrono::seconds longestPause(3);

// Pedals send other keys, and step on through the patches with them.
bool isForText(const QKeyEvent& key)
{
    switch (key.key()) {
    case Qt::Key_Left:
    case Qt::Key_Right:
    case Qt::Key_Home:
    case Qt::Key_End: return true;
    default: return !key.text().isEmpty();
    }
}

bool endsTyping(const QKeyEvent& key)
{
    switch (key.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Escape:
    case Qt::Key_Tab:
    case Qt::Key_Backtab: return true;
    default: return false;
    }
}

}  // namespace

InterruptedTyping::InterruptedTyping(const std::shared_ptr<WsCorvinaEngine>& engine)
    : m_observation(NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::currentNodeChangingNotification, engine, [this] { watch(); }))
{
}

// The user's own commands and clicks have ended his typing before they change the patch.
void InterruptedTyping::watch()
{
    if (!takesTyping(QApplication::focusWidget()))
        return;
    m_pause.setRemainingTime(longestPause);
    qApp->installEventFilter(this);
}

void InterruptedTyping::stopWatching() { qApp->removeEventFilter(this); }

bool InterruptedTyping::eventFilter(QObject* receiver, QEvent* event)
{
    if (event->type() == QEvent::MouseButtonPress || m_pause.hasExpired()) {
        stopWatching();
        return false;
    }
    if (event->type() != QEvent::KeyPress || !receiver->isWindowType())
        return false;
    const auto& key = static_cast<const QKeyEvent&>(*event);
    const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    if (isCommand || !isForText(key))
        return false;
    const bool isFieldClosed = !takesTyping(QApplication::focusWidget());
    if (endsTyping(key))
        stopWatching();
    else if (isFieldClosed)
        m_pause.setRemainingTime(longestPause);
    return isFieldClosed;
}
