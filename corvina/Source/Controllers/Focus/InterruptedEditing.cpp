#include "corvina/Source/Controllers/Focus/InterruptedEditing.h"

#include <QAbstractSlider>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QMainWindow>
#include <QWindow>
#include <chrono>
#include <utility>

#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingTableView.h"
#include "pelionpro/ui/PlugInControlRow.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/CellView.h"
#include "platform/ui/ColorPanel.h"
#include "platform/ui/Form.h"
#include "platform/ui/TextField.h"
#include "platform/ui/ancestorOfType.h"

namespace {

constexpr std::chrono::seconds longestPauseOfTyping(3);
constexpr std::chrono::seconds longestPauseOfHeldKey(1);  // before it begins to repeat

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

bool deletes(const QKeyEvent& key) { return key.key() == Qt::Key_Delete || key.key() == Qt::Key_Backspace; }

template <typename T>
bool isWithin(const QWidget* widget)
{
    return ancestorOfType<const T>(widget);
}

// Such a field stays when the patch changes, but then belongs to the new patch.
bool editsCurrentPatch(const QWidget* field)
{
    return (isWithin<Form>(field) && isWithin<InspectorPane>(field)) || ColorPanel::contains(field);
}

// Such a field usually closes when the patch changes.
bool editsChannelStrip(const QWidget* field) { return isWithin<CellView>(field) || isWithin<PlugInControlRow>(field); }

// In the table of mappings, or in the graph panel.
bool editsMapping(const QWidget* field)
{
    return isWithin<WsMappingTableView>(field)
        || WsGraphPanelController::sharedInstance().graphPanel()->isAncestorOf(field);
}

// True also for arrow keys. Other widgets pass on the keys of pedals, which select patches.
bool isEditedByKeys(const QWidget* field)
{
    return takesTyping(field) || qobject_cast<const QAbstractSlider*>(field) || qobject_cast<const QComboBox*>(field);
}

bool isPopup(const QObject* receiver)
{
    return receiver->isWidgetType() && static_cast<const QWidget*>(receiver)->windowType() == Qt::Popup;
}

// The menus of channel strips and of other windows, such as those of plug-ins, act on what they were opened for.
bool isForSelection(const QWidget& popup)
{
    const auto* opener = popup.parentWidget();
    while (opener && isPopup(opener))  // of a submenu
        opener = opener->parentWidget();
    const bool isOfStrip = qobject_cast<const CellView*>(opener) && !qobject_cast<const WsPaneTabView*>(opener);
    return !opener || (qobject_cast<const QMainWindow*>(opener->window()) && !isOfStrip);
}

// Drops the whole click, so that it has no effect on what is below. Returns false if no disabled popup is open.
bool closeDisabledPopup(const QEvent& event)
{
    const auto* front = QApplication::activePopupWidget();
    if (!front || front->isEnabled())
        return false;
    if (event.type() == QEvent::MouseButtonRelease || event.type() == QEvent::KeyPress) {
        for (auto* window : QApplication::topLevelWidgets()) {
            if (isPopup(window) && !window->isEnabled())
                window->close();
        }
    }
    return true;
}

}  // namespace

InterruptedEditing::InterruptedEditing(const std::shared_ptr<WsCorvinaEngine>& engine)
    : m_engine(engine),
      m_observation(NotificationCenter::defaultCenter().addObserver(
          WsCorvinaEngine::currentNodeChangingNotification, engine, [this] { interrupt(); }))
{
    qApp->installEventFilter(this);
}

// Commands and clicks by the user finish typing before they change the patch, so they need no filter.
void InterruptedEditing::interrupt()
{
    m_dropsHeldDelete = true;
    endMousePress();
    ColorPanel::cancelPicking();
    disablePopups();
    const auto* field = QApplication::focusWidget();
    // A user command takes over what was typed before it changes the patch.
    if (editsCurrentPatch(field) && !hasTypedText(field)) {
        if (isEditedByKeys(field) && !m_lastKeyPress.hasExpired())
            dropKeys(longestPauseOfHeldKey);
    } else if (takesTyping(field)) {
        if (editsCurrentPatch(field) || editsChannelStrip(field) || editsMapping(field))
            commitEditing();  // store the text in the patch for which it was typed
        dropKeys(longestPauseOfTyping);
    }
}

void InterruptedEditing::dropKeys(std::chrono::milliseconds longestPause)
{
    m_longestPause = longestPause;
    m_pause.setRemainingTime(longestPause);
}

// Qt then ignores the mouse until the next press.
void InterruptedEditing::endMousePress()
{
    const QPointer<QWidget> pressed = std::exchange(m_pressed, nullptr);
    if (!(editsCurrentPatch(pressed) || editsMapping(pressed)) || QApplication::activePopupWidget())
        return;
    WsGraphPanelController::graph().dropGesture();  // or else the release would finish it
    constexpr QPointF outside(-10000, -10000);  // or else it would be the click of a button
    QMouseEvent release(QEvent::MouseButtonRelease, outside, outside, Qt::LeftButton, Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(pressed->window()->windowHandle(), &release);
}

// During a performance the user edits nothing, but may need a command such as Panic.
void InterruptedEditing::disablePopups()
{
    const auto engine = m_engine.lock();
    if (!engine || engine->windowMode() != WsWindowMode::Edit)
        return;
    for (auto* window : QApplication::topLevelWidgets()) {
        if (isPopup(window) && window->isVisible() && !takesTyping(window->focusWidget()) && isForSelection(*window))
            window->setEnabled(false);
    }
}

bool InterruptedEditing::eventFilter(QObject* receiver, QEvent* event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
        m_pause = {};
        // First comes the window, then the widget under the mouse, then perhaps its parents.
        if (receiver->isWindowType()) {
            m_pressed = nullptr;
            return closeDisabledPopup(*event);
        }
        if (!m_pressed)
            m_pressed = qobject_cast<QWidget*>(receiver);
        return false;
    case QEvent::MouseButtonRelease: m_pressed = nullptr; return receiver->isWindowType() && closeDisabledPopup(*event);
    case QEvent::KeyPress:
        return receiver->isWindowType() && (closeDisabledPopup(*event) || followKey(*static_cast<QKeyEvent*>(event)));
    case QEvent::KeyRelease:  // the first key may have opened the field
        if (receiver->isWindowType())
            followTyping(*static_cast<QKeyEvent*>(event));
        return false;
    case QEvent::Hide:
        if (isPopup(receiver))
            static_cast<QWidget*>(receiver)->setEnabled(true);
        return false;
    default: return false;
    }
}

void InterruptedEditing::followTyping(const QKeyEvent& key)
{
    if (const auto engine = m_engine.lock())
        engine->setIsTyping(takesTyping(QApplication::focusWidget()) && !endsTyping(key));
}

bool InterruptedEditing::followKey(const QKeyEvent& key)
{
    const auto* field = QApplication::focusWidget();
    followTyping(key);
    m_dropsHeldDelete &= key.isAutoRepeat();
    if (m_dropsHeldDelete && deletes(key) && !takesTyping(field))
        return true;
    const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    m_lastKeyPress = isCommand ? QDeadlineTimer() : QDeadlineTimer(longestPauseOfHeldKey);
    if (isCommand || m_pause.hasExpired())
        return false;
    const bool isOfNewPatch = editsCurrentPatch(field) && isEditedByKeys(field);
    const bool isDropped = isOfNewPatch || (!takesTyping(field) && isForText(key));
    if (endsTyping(key))
        m_pause = {};
    else if (isDropped)
        m_pause.setRemainingTime(m_longestPause);
    return isDropped;
}
