#include "corvina/Source/Controllers/Focus/InterruptedTyping.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <chrono>

#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/Form.h"
#include "platform/ui/TextField.h"

namespace {

constexpr std::chrono::seconds longestPause(3);

// Pedals send other keys, which continue to select patches.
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

template <typename T>
bool isWithin(const QWidget* widget)
{
    while (widget && !dynamic_cast<const T*>(widget))
        widget = widget->parentWidget();
    return widget;
}

// Fields of the inspector are kept when the patch changes, but then belong to the new patch.
bool isOfInspector(const QWidget* field) { return isWithin<Form>(field) && isWithin<InspectorPane>(field); }

// False if a user command has taken over the text before changing the patch.
bool hasTypedText(const QWidget* field)
{
    const auto* line = qobject_cast<const QLineEdit*>(field);
    if (!line)
        line = field->findChild<QLineEdit*>();
    return line && line->isModified();
}

}  // namespace

InterruptedTyping::InterruptedTyping(const std::shared_ptr<WsCorvinaEngine>& engine)
    : m_observation(NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::currentNodeChangingNotification, engine, [this] { watch(); }))
{
}

// Commands and clicks by the user finish typing before they change the patch, so they need no filter.
void InterruptedTyping::watch()
{
    const auto* field = QApplication::focusWidget();
    if (!takesTyping(field))
        return;
    if (isOfInspector(field)) {
        if (!hasTypedText(field))
            return;
        commitEditing();  // store the text in the patch for which it was typed
    }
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
    const auto* field = QApplication::focusWidget();
    const bool isFieldGone = !takesTyping(field) || isOfInspector(field);
    if (endsTyping(key))
        stopWatching();
    else if (isFieldGone)
        m_pause.setRemainingTime(longestPause);
    return isFieldGone;
}
