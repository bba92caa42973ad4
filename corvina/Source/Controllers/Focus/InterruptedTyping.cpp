#include "corvina/Source/Controllers/Focus/InterruptedTyping.h"

#include <QApplication>
#include <QKeyEvent>
#include <chrono>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/TextField.h"

namespace {

constexpr std::chrono::seconds longestPause(3);

bool endsTyping(const QKeyEvent& key)
{
    switch (key.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Escape:
    case Qt::Key_Tab: return true;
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
    if (isCommand || takesTyping(QApplication::focusWidget()))
        return false;
    m_pause.setRemainingTime(longestPause);
    if (endsTyping(key))
        stopWatching();
    return true;
}
