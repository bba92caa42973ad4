/*
 * Turns the mouse, finger, wheel, key and drag events of the stage into events and edits of the
 * workspace, and carries out its clipboard commands. A press of the left button is kept in m_press
 * until endPress(), and the moves in between go through continuePress() to the control that is
 * played, to a selection or to the layout; fingers are kept one by one in m_fingers instead. An
 * Option drag ends the press and becomes a system drag, whose drop leaves in m_startedCopy the
 * distance that duplicate() uses again. The workspace can be null, so handlers test workspace() or
 * the mode before they build an event with mouseEvent().
 */
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"

#include <QAbstractButton>
#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <QStyleHints>
#include <QToolTip>
#include <QWindow>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Palette/StagePasteboard.h"
#include "corvina/Source/Workspace/Palette/WsPDragProxyPrototype.h"
#include "corvina/Source/Workspace/Palette/WsPluginPrototype.h"
#include "corvina/Source/Workspace/Palette/stageDrag.h"
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"
#include "corvina/Source/Workspace/Standard/Window/StageAccessibility.h"
#include "corvina/Source/Workspace/Standard/Window/StageAnnouncements.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsEventQueue.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/MainThread.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/undo/UndoManager.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Commands.h"

namespace {

// With its default settings Qt reports the Command key of a Mac as ControlModifier, and
// Key_Control in flagsChanged() is the same key.
constexpr auto command = Qt::ControlModifier;
constexpr auto option = Qt::AltModifier;
constexpr std::chrono::milliseconds dragScrollInterval(100);
constexpr int pixelsPerWheelStep = 10;
// In the coordinates of the widget, as the events give them, not in the pixels that pixelAt()
// returns.
constexpr QRectF closeBox(0, 0, 30, 30);  // of full screen

// Shift does not matter: Option with Shift is true, Option with Command is false.
bool isOptionWithoutCommand(Qt::KeyboardModifiers keys) { return (keys & (option | command)) == option; }

// Null if there is no target or if the target is another kind of object, so callers test the
// result instead of the target.
std::shared_ptr<WsPluginFactory> controlOf(const WsEvent::Target& target)
{
    return std::dynamic_pointer_cast<WsPluginFactory>(target);
}

// What a click in Edit mode does not do, and where to do it.
QString hintFor(const WsPluginFactory& control, const WsHardwareSetup& hardware)
{
    // Comes before the test for a mapping, so a keyboard gets its own hint even if it is mapped to
    // nothing.
    if (dynamic_cast<const WsPKBPlugin*>(&control))
        return WsPMIDIChannelController::mouseText() + '\n' + WsPMIDIChannelController::keyRangeText();
    if (!control.isMappedToParameter())
        return WsPerformanceView::tr("Moves nothing in this patch. Click it, then choose what it moves");
    const auto* mixerControl = dynamic_cast<const WsPMixerPlugin*>(&control);
    // Controls that only display something, and those that are not mixer controls, get an empty
    // hint.
    const bool isMovedByHand = mixerControl && !mixerControl->mixerItem()->type().isDisplayOnly;
    return isMovedByHand && !hardware.uncheckedControllerForPluginIdentity(control.identity())
        ? WsPerformanceView::tr("To move this with your pedal, button or knob: click it, then Layout, then Learn")
        : QString();
}

Qt::CursorShape cursorFor(WsTrackingKey key)
{
    switch (key) {
    case WsTrackingKey::Move: return Qt::SplitVCursor;
    case WsTrackingKey::Rotate: return Qt::ClosedHandCursor;
    case WsTrackingKey::ResizeBottomLeft:
    case WsTrackingKey::ResizeTopRight: return Qt::SizeBDiagCursor;
    case WsTrackingKey::ResizeTopLeft:
    case WsTrackingKey::ResizeBottomRight: return Qt::SizeFDiagCursor;
    case WsTrackingKey::ResizeLeft:
    case WsTrackingKey::ResizeRight: return Qt::SizeHorCursor;
    case WsTrackingKey::ResizeTop:
    case WsTrackingKey::ResizeBottom:
    case WsTrackingKey::ResizeMid: return Qt::SizeVerCursor;
    }
    return Qt::ArrowCursor;
}

// These two keys act on a whole shelf, the others resize something. keyAt() and updateCursor()
// rely on this division.
bool belongsToShelf(WsTrackingKey key) { return key == WsTrackingKey::Move || key == WsTrackingKey::Rotate; }

std::optional<WsTrackingKey> keyAt(const WsTrackingRects& all, const QPointF& pixel)
{
    std::optional<WsTrackingKey> found;
    // Handles lie on top of shelves, so a resize key replaces what was found before, while a shelf
    // key counts only if nothing was found yet. If Move and ResizeLeft both contain the pixel, the
    // result is ResizeLeft in either order of the map. Of two resize keys the later one wins.
    for (const auto& [key, rects] : all.asKeyValueRange())
        if ((!found || !belongsToShelf(key))
            && std::ranges::any_of(rects, [&](auto& rect) { return rect.contains(pixel); }))
            found = key;
    return found;
}

// In blocks; nullopt for any other key.
std::optional<QPointF> offsetOfArrowKey(const QKeyEvent& event)
{
    // Shift makes the steps ten times finer. Blocks count upwards, unlike the coordinates of
    // widgets, so Up gives a positive y.
    const double step = event.modifiers() & Qt::ShiftModifier ? 0.1 : 1;
    switch (event.key()) {
    case Qt::Key_Up: return QPointF(0, step);
    case Qt::Key_Down: return QPointF(0, -step);
    case Qt::Key_Left: return QPointF(-step, 0);
    case Qt::Key_Right: return QPointF(step, 0);
    default: return std::nullopt;
    }
}

// While a finger plays, Qt makes no mouse events of the others, which may want the next patch or silence.
void clickTouchedButtons(const QTouchEvent& touch)
{
    // Takes just the points that were pressed in this event. A finger that rests or moves on a
    // button is reported again with each update and would click it repeatedly.
    for (const auto& point : touch.points()) {
        auto* touched = QApplication::widgetAt(point.globalPosition().toPoint());
        if (auto* button = qobject_cast<QAbstractButton*>(touched); button && point.state() == QEventPoint::Pressed)
            button->animateClick();
    }
}

}  // namespace

WsPerformanceView::WsPerformanceView(WsStandardWorkspaceController& controller, QWidget* parent)
    : WsStageView(controller.document(), parent), m_controller(controller)
{
    // The rest of the class depends on these settings: without mouse tracking no moves arrive
    // while no button is held, and the pointer would not change over a handle; without
    // WA_AcceptTouchEvents the touch events in event() would not come; and the strong focus policy
    // lets both a click and the Tab key give the view its focus.
    showStageToScreenReaders();
    new StageAnnouncements(*this);
    setFocusPolicy(Qt::StrongFocus);
    setMouseTracking(true);
    setAcceptDrops(true);
    setAttribute(Qt::WA_AcceptTouchEvents);
    m_paletteObservation = NotificationCenter::defaultCenter().addObserver(
        WsPluginPrototype::dragFromPaletteNotification, controller.document(),
        [this](const WsPluginPrototype::PaletteDrag& drag) { dragFromPalette(drag.showDragOutlines); });
    m_dragScrollTimer.setInterval(dragScrollInterval);
    connect(&m_dragScrollTimer, &QTimer::timeout, this, &WsPerformanceView::dragScroll);
}

WsStandardWorkspace* WsPerformanceView::workspace() const { return m_controller.standardWorkspace(); }

// True implies that there is a workspace, so methods that return early when this is false use
// workspace() without another test. The same holds for isPerforming().
bool WsPerformanceView::isInLayoutState() const { return workspace() && workspace()->viewState()->isInLayoutState(); }

bool WsPerformanceView::isPerforming() const { return workspace() && workspace()->viewState()->isPerforming(); }

QImage WsPerformanceView::snapshot()
{
    // Draws the whole stage, then cuts out the part that the zoom shows, at the size of the view.
    const QImage whole = WsStageView::snapshot();
    if (whole.isNull())
        return {};
    QImage shown(pixelSize(), QImage::Format_RGB32);
    shown.fill(Qt::black);
    // percentRect() is measured from the bottom, images from the top.
    const QRectF part = m_controller.insertView()->zoom().percentRect();
    // The size that the whole stage has when the visible part fills the view. With a view of 1000
    // x 800 and a part from 0.25 to 0.75 in both directions it is 2000 x 1600. The whole is then
    // drawn at x = -0.25 * 2000 = -500 and y = (0.75 - 1) * 1600 = -400, which cuts off a quarter
    // on each side.
    const QSizeF size(shown.width() / part.width(), shown.height() / part.height());
    QPainter painter(&shown);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRectF({-part.left() * size.width(), (part.bottom() - 1) * size.height()}, size), whole);
    // The painter has to let go of the image before the image is returned.
    painter.end();
    return shown;
}

// ---- The mouse ----

WsPerformanceView::Event WsPerformanceView::mouseEvent(const WsInputEvent& input, const QPointF& position) const
{
    // Makes the event but does not send it, so callers also use it just to find what lies at a
    // position. There must be a workspace.
    const auto event = WsMouseEvent::mouseEventWithEventAtLocation(input, pixelAt(position));
    workspace()->setAdjustLocationInEvent(*event);
    // During a press, the keys noted in m_press replace the current ones. Letting go of Shift in
    // the middle of a drag therefore does not change what the drag does.
    if (m_press)
        event->setModifierFlags(m_press->modifierFlags);
    return event;
}

// Callers start a drag or hold a finger only if this returns true.
bool WsPerformanceView::invokeMouseEvent(const Event& event) { return workspace()->mouseEvent(event); }

// Also receives double clicks, because the default handler of QWidget passes them on to this one.
void WsPerformanceView::mousePressEvent(QMouseEvent* press)
{
    if (press->button() != Qt::LeftButton || !workspace())
        return;
    // The second press of a double click whose first one went elsewhere: to the tool bar, before the stage filled the
    // screen, or to a message that it has closed.
    const auto before = std::exchange(m_lastPress, press->timestamp());
    // With an interval of 400 ms and a last press here at 1000, a double click at 1200 goes on as
    // a press, while one at 5000 is dropped. The time is stored even for a press that is dropped.
    const auto interval = quint64(QGuiApplication::styleHints()->mouseDoubleClickInterval());
    if (press->type() == QEvent::MouseButtonDblClick && press->timestamp() > before + interval)
        return;
    // A press in the close box never reaches the workspace. mouseReleaseEvent() leaves full screen
    // if the button is released in the box too, so the user can still change their mind by moving
    // away.
    m_pressesCloseBox = m_controller.isFullScreen() && closeBox.contains(press->position());
    workspace()->setCloseButtonPressed(m_pressesCloseBox);
    if (m_pressesCloseBox)
        return;
    // If the release of an earlier press was lost, the workspace gets it now, before the next
    // press begins. Without an earlier press this just stops the timer and resets the drag flag.
    endPress({.type = WsEventType::LeftMouseUp});
    // The distance of the last Option drag is valid for duplicate() until the next press on the
    // stage.
    m_startedCopy.reset();
    workspace()->setInvertPanelLocking(press->modifiers() & command);  // another pane may have received the key event
    // Has to be set before mouseEvent(), which reads the modifier keys from it, and before the two
    // methods below, which fill in the rest.
    m_press = Press {.modifierFlags = press->modifiers(), .position = press->position()};
    const auto event = mouseEvent(WsInputEvent::from(*press), press->position());
    if (isInLayoutState() && press->modifiers() & (Qt::ShiftModifier | option | command))
        pressWithModifierInLayout(event);
    else
        pressWithoutModifier(event);
    // While a selection is dragged, the stage does not scroll.
    if (!m_controller.inMouseDrag())
        m_dragScrollTimer.start();
}

// Shift, Option or Command on an empty place starts a selection. On a control, the press adds it
// to the selection if it is not in it yet.
void WsPerformanceView::pressWithModifierInLayout(const Event& event)
{
    const auto control = controlOf(event->targetObjectInStandardWorkspace(*workspace()));
    if (!control) {
        m_controller.setInMouseDrag(true);
        workspace()->mouseDragSelection(*event);
        return;
    }
    // Noted before the control is added. On release, endPress() takes a control out of the
    // selection only if it was selected before the press; otherwise one Shift click would add the
    // control and remove it again. Waiting for the release also keeps the control selected if the
    // press turns into a drag.
    m_press->wasSelected = control->isSelectedPlugin();
    if (!m_press->wasSelected)
        workspace()->smartAddRemoveKeyPluginElement(control);
    if (invokeMouseEvent(event))
        beginMouseDrag(event);
}

void WsPerformanceView::pressWithoutModifier(const Event& event)
{
    // Outside layout mode no control is looked up, so wasSelected stays false and the release
    // changes no selection. Presses with modifier keys come here too in those modes.
    const auto control = isInLayoutState() ? controlOf(event->targetObjectInStandardWorkspace(*workspace())) : nullptr;
    m_press->wasSelected = control && control->isSelectedPlugin();
    if (invokeMouseEvent(event))
        beginMouseDrag(event);
}

void WsPerformanceView::beginMouseDrag(const Event& event)
{
    // Lets continuePress() send the following moves and the release to the workspace.
    m_press->sendCurrentMouseSequence = true;
    if (isInLayoutState())
        return;
    // The control that took the press is kept, so it goes on receiving the moves and the release
    // after the pointer has left it.
    m_press->playedControl = event->targetObject();
    // Option on a place without a control begins a selection in the other modes.
    if (!m_press->playedControl && isOptionWithoutCommand(m_press->modifierFlags))
        m_controller.setInMouseDrag(true);
}

void WsPerformanceView::mouseMoveEvent(QMouseEvent* move)
{
    if (!m_press || !workspace())
        return updateCursor(move->position());
    // The delta is the way since the last event, not since the press, because the exchange stores
    // the new position each time.
    const auto input = WsInputEvent::from(*move, move->position() - std::exchange(m_press->position, move->position()));
    if (!(move->buttons() & Qt::LeftButton))  // the release went elsewhere
        return endPress({.type = WsEventType::LeftMouseUp});
    // The first move settles the modifier keys for the rest of the drag. Option that is pressed
    // after the button, but before the pointer moves, therefore still makes a copy.
    if (!std::exchange(m_press->startedEvent, true) && !m_press->playedControl)
        m_press->modifierFlags = move->modifiers();
    // Once a selection or an action of the workspace is under way, Option no longer turns the drag
    // into a copy.
    const bool copies = isInLayoutState() && isOptionWithoutCommand(m_press->modifierFlags) && !m_press->playedControl
        && !m_controller.inMouseDrag() && !workspace()->inAction();
    const auto event = mouseEvent(input, move->position());
    copies ? startCopy(event) : continuePress(event);
}

// Replaces the press by a system drag with an archive of the selection. If no control on a shelf
// is below the pointer, this move does nothing and the press goes on.
void WsPerformanceView::startCopy(const Event& event)
{
    const auto held = controlOf(event->targetObjectInStandardWorkspace(*workspace()));
    if (!held || !held->shelf())
        return;
    QList<QVariantMap> copied;
    for (const auto& control : workspace()->encodingGroupFromSelection())
        copied.append(control->extendedObjectType());
    // The archive, the grabbed point and the location are taken before endPress(), while the press
    // still stands and the selection is the one that the user took hold of.
    auto data = WsPDragProxyPrototype::dragProxyForIdentityAtPointArchivedPluginsObjectInfo(held->identity(),
        held->shelf()->unrestrictedBlockLocationConvertingPoint(event->location()),
        workspace()->encodedArchiveForCopyingTarget(held), copied);
    const auto from = held->renderLocation();
    endPress({.type = WsEventType::LeftMouseUp});  // the drag receives the release
    if (!data)
        return;
    // Has to exist before the drag starts, because dropEvent() writes the offset into it. If the
    // drag is cancelled the offset stays null, which duplicate() checks.
    m_startedCopy = CopyDrag {.startedCopyPoint = from};
    QPixmap nothing(1, 1);  // without a picture a text would follow the pointer
    nothing.fill(Qt::transparent);
    dragOntoStage(*this, std::move(data), nothing);
}

// The order decides: a played control comes first, then a selection, then the layout. If none of
// them applies, because the workspace refused the press, the event is dropped. Needs m_press.
void WsPerformanceView::continuePress(const Event& event)
{
    if (m_press->playedControl) {
        // The target is set by hand and the event goes straight to the queue, so what lies below
        // the pointer now plays no part.
        event->setTargetObject(m_press->playedControl);
        workspace()->eventQueue().addEvent(event);
    } else if (m_controller.inMouseDrag()) {
        workspace()->mouseDragSelection(*event);
    } else if (m_press->sendCurrentMouseSequence) {
        invokeMouseEvent(event);
    }
}

void WsPerformanceView::mouseReleaseEvent(QMouseEvent* release)
{
    if (release->button() == Qt::LeftButton && std::exchange(m_pressesCloseBox, false)) {
        workspace()->setCloseButtonPressed(false);
        if (closeBox.contains(release->position()))
            m_controller.mainWindowController().leaveFullScreenMode();
        return;
    }
    if (release->button() != Qt::LeftButton || !m_press)
        return;
    // endPress() takes the place of the release from m_press, not from its argument.
    m_press->position = release->position();
    // A plain click on a control that was already selected. Any movement or modifier key, at the
    // press or at the release, rules it out.
    if (m_press->wasSelected && !m_press->startedEvent && !m_press->modifierFlags && !release->modifiers())
        selectClicked();
    endPress(WsInputEvent::from(*release));
    updateCursor(release->position());
}

// Several controls were selected, which a drag would have moved together.
void WsPerformanceView::selectClicked()
{
    // Used only to look up the control. The release itself is sent by endPress() afterwards.
    const auto event = mouseEvent({.type = WsEventType::LeftMouseUp}, m_press->position);
    const auto control = controlOf(event->targetObjectInStandardWorkspace(*workspace()));
    if (control && workspace()->keyPluginElementsSet().size() > 1)
        workspace()->setKeyPluginElement(control);
}

// Ends the press in every case, whether the button was released, the release was lost or the view
// is interrupted. It may be called without a press, and without a workspace it just clears the
// state.
void WsPerformanceView::endPress(const WsInputEvent& input)
{
    m_dragScrollTimer.stop();
    if (m_press && workspace()) {
        // Without a move, the keys held at the release count instead of those at the press.
        const bool isClickInLayout = !m_press->startedEvent && !m_press->playedControl;
        if (isClickInLayout)
            m_press->modifierFlags = input.modifiers;
        const auto event = mouseEvent(input, m_press->position);
        // The other half of pressWithModifierInLayout(): a Shift or Command click on a selected
        // control removes it now that no drag has come of it. Option alone removes nothing.
        if (isClickInLayout && m_press->wasSelected && input.modifiers & (Qt::ShiftModifier | command))
            if (const auto control = controlOf(event->targetObjectInStandardWorkspace(*workspace())))
                workspace()->smartAddRemoveKeyPluginElement(control);
        continuePress(event);
    }
    // Comes after continuePress(), which reads m_press and the drag flag to find out where the
    // release goes.
    m_press.reset();
    m_controller.setInMouseDrag(false);
}

// Completes a layout drag at once, so that the change that follows gets an undo step of its own.
// The action is closed last, after the release has been sent and the waiting mouse events are
// finished. A control that is being played keeps its press.
void WsPerformanceView::finishLayoutDrag()
{
    if (!isInLayoutState())
        return;
    if (m_press && !m_press->playedControl)
        endPress({.type = WsEventType::LeftMouseUp});
    workspace()->finishMouseEvents();
    m_controller.undoManager()->endAction();
}

void WsPerformanceView::wheelEvent(QWheelEvent* turn)
{
    // Outside full screen the parent widget gets the event.
    if (!m_controller.isFullScreen())
        return turn->ignore();
    if (!workspace())
        return;
    auto input = WsInputEvent::from(*turn);
    input.delta *= pixelsPerWheelStep;
    // One step of an ordinary wheel, (0, 1), becomes (0, 10) and then (10, 10). A device that
    // reports a horizontal part keeps both values.
    if (input.delta.x() == 0)
        input.delta.setX(input.delta.y());  // an ordinary wheel also moves horizontal controls
    invokeMouseEvent(mouseEvent(input, turn->position()));
}

bool WsPerformanceView::event(QEvent* event)
{
    // No release follows these events, so a note would hang.
    if (event->type() == QEvent::WindowBlocked || event->type() == QEvent::Hide) {
        // The event still reaches the base class through the switch below.
        if (m_press)
            endPress({.type = WsEventType::LeftMouseUp});
        liftFingers();
    }
    // The release of the Command key would not come either, and the key is held in every shortcut that opens a window.
    if (event->type() == QEvent::FocusOut && workspace())
        workspace()->setInvertPanelLocking(false);
    switch (event->type()) {
    case QEvent::TouchBegin:
        liftFingers();  // no other finger is on the stage, so their releases were lost
        // Ignoring the event while returning true tells Qt that the stage does not want this
        // touch, and Qt then makes mouse events of it.
        if (!playsWithFingers(static_cast<QTouchEvent&>(*event))) {
            event->ignore();
            return true;
        }
        // Qt gives the focus for a mouse click but not for a touch that a widget accepts.
        setFocus(Qt::MouseFocusReason);
        [[fallthrough]];
    case QEvent::TouchUpdate:
    case QEvent::TouchEnd: touchEvent(static_cast<QTouchEvent&>(*event)); return true;
    case QEvent::TouchCancel: liftFingers(); return true;
    case QEvent::ToolTip: showToolTip(static_cast<QHelpEvent&>(*event)); return true;
    default: return WsStageView::event(event);
    }
}

// ---- Fingers ----

// While a menu is open, Qt gives touches to no widget, so the releases are taken from the window.
bool WsPerformanceView::eventFilter(QObject* window, QEvent* event)
{
    // When one of several fingers is lifted, Qt sends an update with a released point. TouchEnd
    // comes with the last finger.
    const bool endsTouch = event->type() == QEvent::TouchUpdate || event->type() == QEvent::TouchEnd;
    // If the widget gets the same release as well, nothing happens twice: moveFinger() has removed
    // the finger and ignores an unknown id.
    if (endsTouch && QApplication::activePopupWidget())
        for (const auto& point : static_cast<QTouchEvent*>(event)->points())
            if (point.state() == QEventPoint::Released)
                moveFinger(point.id(), WsEventType::LeftMouseUp, mapFromGlobal(point.globalPosition()));
    if (event->type() == QEvent::TouchUpdate && !m_fingers.empty())
        clickTouchedButtons(static_cast<QTouchEvent&>(*event));
    return WsStageView::eventFilter(window, event);
}

// If not, Qt makes mouse events of the first finger. While that finger holds another widget, the stage has to leave
// them alone: Qt makes none, and no release either, as soon as one widget takes the touch.
bool WsPerformanceView::playsWithFingers(const QTouchEvent& begin) const
{
    // A finger on the close box is left to the mouse events, which handle that box.
    const bool isOnCloseBox = m_controller.isFullScreen() && closeBox.contains(begin.points().first().position());
    return begin.device()->type() == QInputDevice::DeviceType::TouchScreen && isPerforming() && !isOnCloseBox
        && QGuiApplication::mouseButtons() == Qt::NoButton;
}

// Points that have not moved are also in the event, and are skipped.
void WsPerformanceView::touchEvent(const QTouchEvent& touch)
{
    for (const auto& point : touch.points()) {
        if (point.state() == QEventPoint::Pressed)
            putFinger(point, touch.modifiers());
        else if (point.state() == QEventPoint::Released)
            moveFinger(point.id(), WsEventType::LeftMouseUp, point.position());
        else if (point.state() == QEventPoint::Updated)
            moveFinger(point.id(), WsEventType::LeftMouseDragged, point.position());
    }
}

void WsPerformanceView::putFinger(const QEventPoint& point, Qt::KeyboardModifiers modifiers)
{
    // The mode can change between two events of the same touch.
    if (!isPerforming())  // any more
        return;
    const auto event = mouseEvent(
        {.type = WsEventType::LeftMouseDown, .modifiers = modifiers, .finger = point.id()}, point.position());
    const auto control = event->targetObjectInStandardWorkspace(*workspace());
    const auto isHeld = [&](const auto& finger) { return finger.second.control == control; };
    // A second finger on a control that is already held is refused, unless the control takes all
    // fingers. A refused finger is not stored, so its moves and its release are ignored later.
    const bool isFree = control && (control->takesAllFingers() || std::ranges::none_of(m_fingers, isHeld));
    if (isFree && invokeMouseEvent(event))
        m_fingers[point.id()] = {control, point.position()};
    // Needed for eventFilter(). Installing the same filter again does not make it run twice,
    // because Qt removes the earlier entry.
    window()->windowHandle()->installEventFilter(this);
}

void WsPerformanceView::moveFinger(int id, WsEventType type, const QPointF& position)
{
    const auto finger = m_fingers.find(id);
    if (finger == m_fingers.end())
        return;
    if (workspace()) {
        const auto event =
            mouseEvent({.type = type, .delta = position - finger->second.position, .finger = id}, position);
        // As with a played control in continuePress(), the finger stays with the control on which
        // it was put down.
        event->setTargetObject(finger->second.control);
        workspace()->eventQueue().addEvent(event);
    }
    finger->second.position = position;
    // Also done without a workspace. liftFingers() would otherwise never end, as it repeats until
    // the map is empty.
    if (type == WsEventType::LeftMouseUp)
        m_fingers.erase(finger);
}

void WsPerformanceView::liftFingers()
{
    // The stored position is used again, so these releases have a delta of zero.
    while (!m_fingers.empty())
        moveFinger(m_fingers.begin()->first, WsEventType::LeftMouseUp, m_fingers.begin()->second.position);
}

void WsPerformanceView::dragScroll()
{
    // Zero inside the view, otherwise a hundredth of the distance to the edge, pointing back
    // towards the view. With a width of 800, x = 850 gives -0.5 and x = -20 gives 0.2, so the
    // stage scrolls faster the further out the pointer is.
    const auto outside = [](double place, int length) {
        return (std::clamp(place, 0.0, double(length)) - place) / 100;
    };
    // A drag from the palette has no press here, so the pointer itself is asked.
    const auto pointer = m_press ? m_press->position : mapFromGlobal(QCursor::pos());
    const QPointF steps(outside(pointer.x(), width()), outside(pointer.y(), height()));
    if (!steps.isNull())
        emit wantsScrolling(steps.x(), steps.y());
}

void WsPerformanceView::contextMenuEvent(QContextMenuEvent* request)
{
    const bool isInEditState = workspace() && workspace()->viewState()->isInEditState();
    if (m_press || !(isInLayoutState() || isInEditState))
        return;
    const auto event = mouseEvent({.type = WsEventType::RightMouseDown}, request->pos());
    // With the Menu key, Qt gives the middle of the view.
    const auto control = request->reason() == QContextMenuEvent::Keyboard
        ? workspace()->activePluginElement()
        : controlOf(event->targetObjectInStandardWorkspace(*workspace()));
    if (!control)
        return;
    // A control that is already selected leaves the selection as it is, so the menu applies to all
    // selected controls.
    if (!control->isSelectedPlugin())
        workspace()->setKeyPluginElement(control);
    setFocus();
    if (isInEditState)  // the inspector tells what can be done
        return;
    auto* menu = m_controller.layoutCommands().menuForWsEvent(this);
    if (const auto* own = workspace()->keyPluginElementMenuForEvent(*event)) {
        menu->addSeparator();
        // Screen readers would look for an action in the first menu that it was in, which is gone.
        for (auto* action : own->actions())
            menu->addAction(action->text(), action, &QAction::trigger);
    }
    // popup() returns at once, so the menu has to delete itself when it closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(request->globalPos());
}

// ---- The pointer ----

void WsPerformanceView::setTrackingRects(const WsTrackingRects& rects)
{
    m_trackingRects = rects;
    // The rectangles can change below a pointer that rests, and no move event would follow. During
    // a press the pointer keeps its shape.
    if (!m_press)
        updateCursor(mapFromGlobal(QCursor::pos()));
}

void WsPerformanceView::updateCursor(const QPointF& position)
{
    const bool tracks = isInLayoutState() && QRectF(rect()).contains(position);
    const auto key = tracks ? keyAt(m_trackingRects, pixelAt(position)) : std::nullopt;
    setCursor(key ? cursorFor(*key) : Qt::ArrowCursor);
    // Uses the same key as the pointer's shape, so that the workspace and the pointer agree on
    // whether a press there takes the shelf or a control.
    if (workspace())
        workspace()->setMousePrefersShelves(key && belongsToShelf(*key));
}

void WsPerformanceView::showToolTip(const QHelpEvent& help)
{
    QString hint;
    const auto* document = workspace() ? m_controller.document() : nullptr;
    if (document && workspace()->viewState()->isInEditState()) {
        // Of all events, the wheel's finds what is below the pointer without holding it.
        const auto event = mouseEvent({.type = WsEventType::ScrollWheel}, help.pos());
        if (const auto control = controlOf(event->targetObjectInStandardWorkspace(*workspace())))
            hint = hintFor(*control, *document->hardwareSetup());
        else if (workspace()->keyboardLayerAt(event->location()))
            hint = WsPMIDIChannelController::keyRangeText();
    }
    // An empty hint hides a tool tip that is still shown.
    QToolTip::showText(help.globalPos(), hint, this);
}

// ---- Drags onto the stage ----

void WsPerformanceView::dragFromPalette(bool isDragging)
{
    m_dragFromPalette = isDragging;
    // Only stopped here. The timer starts in dragEnterEvent(), once the drag has reached the
    // stage.
    if (!isDragging)
        m_dragScrollTimer.stop();
    if (workspace())
        workspace()->setShowDragOutlines(isDragging);
}

void WsPerformanceView::dragEnterEvent(QDragEnterEvent* event)
{
    // Without acceptance Qt sends this view no moves and no drop of the drag.
    if (!isInLayoutState() || !event->mimeData()->hasFormat(pasteboardType::plugin))
        return;
    if (m_dragFromPalette)
        m_dragScrollTimer.start();
    // The inspector then shows the control that is about to be created.
    m_controller.mainWindowController().focusController().setCurrentController(&m_controller);
    // The item has to be known before dragMoveEvent(), which puts it at the pointer for the first
    // time and also accepts the event.
    workspace()->setDraggingPlist(readPropertyList(event->mimeData()->data(pasteboardType::plugin)).toMap());
    dragMoveEvent(event);
}

void WsPerformanceView::dragMoveEvent(QDragMoveEvent* event)
{
    if (!isInLayoutState())
        return event->ignore();
    // The item moves with the pointer and is only provisional, so these changes must not become
    // undo steps.
    const UndoRegistrationDisabled withoutUndo(m_controller.undoManager());
    const bool isOnStage =
        workspace()->setDragAtLocationWithPasteboard(pixelAt(event->position()), *event->mimeData());
    // On the stage the item itself is visible. The picture returns where the item finds no place.
    setDragPictureHidden(isOnStage);
    // Accepted even where the item has no place. Otherwise Qt would send a leave event instead of
    // the drop.
    event->acceptProposedAction();
}

void WsPerformanceView::dragLeaveEvent(QDragLeaveEvent*)
{
    if (!isInLayoutState())
        return;
    const UndoRegistrationDisabled withoutUndo(m_controller.undoManager());
    setDragPictureHidden(false);
    workspace()->resetDraggingTarget();
}

void WsPerformanceView::dropEvent(QDropEvent* event)
{
    if (!isInLayoutState())
        return event->ignore();
    setFocus();
    auto* undoManager = m_controller.undoManager();
    const auto pixel = pixelAt(event->position());
    bool isPlaced = false;
    {
        // Lasts to the end of this block, so undo works again before the group below is opened.
        const UndoRegistrationDisabled withoutUndo(undoManager);
        isPlaced = workspace()->setDragAtLocationWithPasteboard(pixel, *event->mimeData());
        // How far the copy lies from its original. duplicate() uses the same distance for the next
        // copy.
        if (const auto copy = workspace()->activePluginElement(); isPlaced && m_startedCopy && copy)
            m_startedCopy->startedCopyOffset = copy->renderLocation() - m_startedCopy->startedCopyPoint;
        tellDamageOfDraggedItem();
        workspace()->finishDraggingTargetAtLocation(pixel);
    }
    event->acceptProposedAction();
    if (!isPlaced)  // the selection is not what was dragged
        return;
    // A plate may be merged with others. This is registered later, and belongs to the same undo step.
    undoManager->beginUndoGrouping();
    callOnMainThread([view = QPointer(this), undoManager = QPointer(undoManager)] {
        if (view && view->workspace())
            view->workspace()->newlyCreatedUndoForSelection();
        // Runs even if the view has gone in the meantime, because the group would otherwise stay
        // open and swallow later steps.
        if (undoManager)
            undoManager->endUndoGrouping();
    });
}

// Creates a control without a drag, in the middle of the view. The description takes the same way
// through the dragging plist as in a drag.
void WsPerformanceView::createObject(const QVariantMap& creationDictionary)
{
    if (!isInLayoutState())
        return;
    workspace()->setDraggingPlist(creationDictionary);
    workspace()->createItemAtLocationInShelf(pixelAt(QRectF(rect()).center()));
    // Has to come before the plist is cleared, from which the message takes the path.
    tellDamageOfDraggedItem();
    workspace()->setDraggingPlist({});
    workspace()->regroupBackgroundObjects();
}

// Does not wait until the user closes the alert, because the drag is not over yet.
void WsPerformanceView::tellDamageOfDraggedItem()
{
    const auto problem = workspace()->draggingProblem();
    if (problem.isNull())
        return;
    // Only a grouped control that comes from a file has a path. Without one, the data are copied
    // controls.
    const auto path = workspace()->draggingPlist()["Path"].toString();
    Alert(Alert::Warning,
        path.isEmpty() ? tr("The copied screen controls cannot be read.")
                       : tr("The grouped control \"%1\" is damaged.").arg(fileNameInText(path)),
        problem)
        .openFor(window(), [](auto) {});
}

// ---- Commands ----

QByteArray WsPerformanceView::copySelection()
{
    // A new copy replaces the cut one, so its controls get identities of their own when they are
    // pasted. cut() therefore sets m_cut after this call.
    m_cut.clear();
    const auto copy = workspace()->encodedArchiveForCopyingTarget();
    if (copy.isEmpty()) {
        Alert(Alert::Warning, tr("The selection cannot be copied.")).runModal();
        return {};
    }
    auto data = std::make_unique<QMimeData>();
    data->setData(pasteboardType::plugin, copy);
    // The clipboard takes ownership of the data.
    QGuiApplication::clipboard()->setMimeData(data.release());
    return copy;
}

void WsPerformanceView::pasteWith(const std::function<bool(const QByteArray& data, QString& error)>& paste)
{
    const auto* clipboard = QGuiApplication::clipboard()->mimeData();
    QString error;
    const auto data = clipboard ? clipboard->data(pasteboardType::plugin) : QByteArray();
    // The places away from the edge are tried only if the data could be read, that is, if nothing
    // was added and no error was reported. An empty clipboard leads to the beep.
    const bool isPasted = !data.isEmpty() && (paste(data, error) || (error.isEmpty() && pasteAwayFromEdge(data)));
    // Cleared after the first attempt, even a failed one. The controls that were cut keep their
    // identities in one paste at most, and a second paste of the same data makes new ones, so no
    // identity occurs twice.
    m_cut.clear();
    if (!error.isEmpty())
        Alert(Alert::Warning, tr("The copied screen controls cannot be read."), error).runModal();
    else if (!isPasted)
        QApplication::beep();  // there is no room for them
}

// For copies that would leave the stage at the usual place, which is below and to the right of the copied controls. The
// next paste starts from these copies, as it would cover them otherwise.
bool WsPerformanceView::pasteAwayFromEdge(const QByteArray& data)
{
    constexpr double step = 5;  // in blocks
    // Up and to the left, down and to the left, then up and to the right. The first offset at
    // which something can be added is used.
    for (const QPointF offset : {QPointF(-step, step), QPointF(-step, -step), QPointF(step, step)})
        if (!workspace()->addObjectsFromEncodedData(data, {.offsetLocation = offset}).empty()) {
            copySelection();
            return true;
        }
    return false;
}

void WsPerformanceView::copy(QObject*)
{
    if (isInLayoutState())
        copySelection();
}

void WsPerformanceView::cut(QObject*)
{
    const auto copy = isInLayoutState() ? copySelection() : QByteArray();
    // If the copy failed nothing is deleted, since the controls would be lost from the clipboard
    // too.
    if (copy.isEmpty())
        return;
    m_cut = copy;
    workspace()->deletePluginElements(workspace()->encodingGroupFromSelection());
}

void WsPerformanceView::paste(QObject*)
{
    if (isInLayoutState())
        pasteWith([this](const QByteArray& data, QString& error) {
            // The data match m_cut only if they are what cut() has just put on the clipboard.
            // pasteWith() has already ruled out empty data, which would equal an empty m_cut.
            return !workspace()->addObjectsFromEncodedDataRetainIdentity(data, data == m_cut, &error).empty();
        });
}

void WsPerformanceView::duplicate(QObject* sender)
{
    // Works through the clipboard, so its former contents are replaced.
    if (!isInLayoutState() || copySelection().isEmpty())
        return;
    if (!m_startedCopy || m_startedCopy->startedCopyOffset.isNull())  // null also when that drag was cancelled
        return paste(sender);
    pasteWith([this](const QByteArray& data, QString& error) {
        const auto offset = m_startedCopy->startedCopyOffset;
        return !workspace()->addObjectsFromEncodedData(data, {.offsetLocation = offset}, &error).empty();
    });
}

void WsPerformanceView::delete_(QObject*)
{
    const auto mode = m_controller.windowMode();
    // In layout mode the controls themselves are deleted. In edit mode they stay, and just lose
    // their mappings in the current patch. In any other mode, or without a current patch, nothing
    // happens.
    if (mode == WsWindowMode::Layout)
        return workspace()->deleteAllKeyPluginElements();
    const auto node = mode == WsWindowMode::Edit ? m_controller.document()->currentNode() : nullptr;
    for (const auto& control : node ? m_controller.selectedObjects() : QList<QVariantMap>())
        node->removeAllParameterMappingsForPluginIdentity(Key::fromVariant(control[WsPluginObjectIdentityKey]));
}

void WsPerformanceView::selectAll(QObject*)
{
    if (workspace())
        workspace()->selectAllPluginElements();
}

bool WsPerformanceView::validate(const QString& name, QAction&)
{
    if (!isInLayoutState())
        return false;
    // Depends on the clipboard and needs no selection.
    if (name == "paste") {
        const auto* clipboard = QGuiApplication::clipboard()->mimeData();
        return clipboard && clipboard->hasFormat(pasteboardType::plugin);
    }
    // A selection across several shelves cannot be copied, but it can still be deleted.
    const bool copies = name == "cut" || name == "copy" || name == "duplicate";
    return name == "selectAll"
        || (workspace()->areKeyPluginElementsSelected()
            && !(copies && workspace()->itemsFromMultipleShelvesSelected()));
}

// ---- Keys ----

void WsPerformanceView::keyPressEvent(QKeyEvent* event)
{
    // Comes first, so the state of the Command key is right before the key has any effect.
    flagsChanged(*event);
    // In the other modes arrow keys go on to the window, where they step through the patches.
    if (const auto offset = offsetOfArrowKey(*event); offset && isInLayoutState()) {
        // If the mouse still drags something, that drag is completed first and does not mix with
        // the move by key.
        finishLayoutDrag();
        workspace()->moveSelectedObject(*offset);
    } else if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace) {
        // Sent as a command, so the key takes the same way as the command does elsewhere.
        Commands::send("delete_", this);
    } else {
        WsStageView::keyPressEvent(event);
    }
}

void WsPerformanceView::keyReleaseEvent(QKeyEvent* event)
{
    flagsChanged(*event);
    WsStageView::keyReleaseEvent(event);
}

void WsPerformanceView::flagsChanged(const QKeyEvent& event)
{
    if (event.key() == Qt::Key_Control && workspace())
        workspace()->setInvertPanelLocking(event.type() == QEvent::KeyPress);
}

bool WsPerformanceView::focusNextPrevChild(bool next)
{
    // Qt also calls it when the view is hidden, as when another concert comes to the front. The view keeps the focus.
    if (!isVisible())
        return true;
    // On an empty stage the Tab key moves on to the next widget. Otherwise it selects the next or
    // previous control, and the result true keeps the focus here.
    if (!workspace() || m_controller.isEmpty())
        return WsStageView::focusNextPrevChild(next);
    workspace()->setSelectionToNextObject(next);
    return true;
}
