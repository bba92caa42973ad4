// What every screen control does with the mouse, and while the layout is edited.
#include <QMenu>
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginManipulate.h"
#include "corvina/Source/Workspace/Standard/Selection/WsPGLSelectionBox.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/Log.h"

// ---- Hit testing ----

bool WsPluginFactory::isPointInEvent(const WsMouseEvent& event) const
{
    // A control without a shelf is never hit. With one, the shelf first converts the event's
    // location, because renderRect() cannot be compared with the raw location.
    const auto shelf = this->shelf();
    return shelf && renderRect().contains(shelf->convertPoint(event.location()));
}

bool WsPluginFactory::isPointInActionEvent(const WsMouseEvent& event) const
{
    // A point hits here only when the control is selected and has a selection box, so an
    // unselected control never claims the event for its handles.
    const auto box = selectionBox();
    return isSelectedPlugin() && box && box->isPointInEvent(event);
}

bool WsPluginFactory::isRectInBounds(const QRectF& bounds) const
{
    const auto shelf = this->shelf();
    return shelf && shelf->isProjectedRectInBounds(renderRect(), bounds);
}

bool WsPluginFactory::mouseEventRequiresHitTest(const WsMouseEvent&) const { return isInEditState(); }

// ---- The mouse ----

void WsPluginFactory::invokeMouseAction(WsMouseEvent& event)
{
    using enum WsEventType;
    // The Meta key turns the left button into the right one, also in the middle of a press.
    const auto type = event.type();
    // Right button events count as left ones only while a press is under way. After a left press,
    // pressing Meta turns the next events into RightMouseDragged and RightMouseUp, and both still
    // reach the left handlers, so the press gets its end. A right drag without such a press is
    // ignored.
    const bool isPressed = m_isPlayed || manipulateAction();
    if (type == LeftMouseDown)
        doLeftMouseDown(event);
    else if (type == LeftMouseDragged || (type == RightMouseDragged && isPressed))
        doLeftMouseDragged(event);
    else if (type == LeftMouseUp || (type == RightMouseUp && isPressed))
        doLeftMouseUp(event);
    else if (type == ScrollWheel)
        doScrollWheel(event);
}

// Chooses between the two uses of the mouse: in the layout state events edit the control,
// otherwise they play it.
bool WsPluginFactory::shouldDoMetaActionWithEvent(const WsMouseEvent&) const { return viewState()->isInLayoutState(); }

void WsPluginFactory::doLeftMouseDown(const WsMouseEvent& event)
{
    // The flag is cleared before mouseUp() runs, so each mouseDown() is paired with one mouseUp(),
    // even if the next press comes first.
    if (std::exchange(m_isPlayed, false))  // the window system has lost a release
        mouseUp(event);
    if (shouldDoMetaActionWithEvent(event)) {
        // Without a selection box the drag starts with the handle None.
        const auto box = selectionBox();
        return startDragWithEventHandleObjects(event, box ? box->hitHandleForEvent(event) : WsSelectionHandle::None);
    }
    // From here on, drags and the release go to the control itself, even if the layout state
    // changes before the button is let go.
    m_isPlayed = true;
    mouseDown(event);
}

void WsPluginFactory::doLeftMouseDragged(const WsMouseEvent& event)
{
    if (m_isPlayed) {
        mouseDragged(event);
    } else if (const auto action = manipulateAction();
               action && shouldDoMetaActionWithEvent(event) && (m_beganDrag || action->isDrag(event))) {
        // Once isDrag() has accepted one event it is not asked again, so later events of the same
        // drag reach the action even if isDrag() would refuse them.
        m_beganDrag = true;
        action->performWithEvent(event);
    }
}

void WsPluginFactory::doLeftMouseUp(const WsMouseEvent& event)
{
    if (std::exchange(m_isPlayed, false))
        mouseUp(event);
    // This runs after a played press too. If the layout state was left during the drag, the action
    // is finished with a null event instead of the release.
    finishDrag(shouldDoMetaActionWithEvent(event) ? &event : nullptr);
}

void WsPluginFactory::doScrollWheel(const WsMouseEvent& event)
{
    if (!shouldDoMetaActionWithEvent(event))
        scrollWheel(event);
}

void WsPluginFactory::startDragWithEventHandleObjects(
    const WsMouseEvent& event, WsSelectionHandle handle, const std::optional<Controls>& objects)
{
    finishDrag(nullptr);  // a drag whose release was lost
    // m_beganDrag is false at this point, so a press that is released before isDrag() accepts a
    // movement finishes no action and registers no undo.
    m_manipulateAction = WsPluginManipulate::pluginManipulateWithHandle(handle, self(this), objects, event);
}

// Registers undo for the drag, however it ends.
void WsPluginFactory::finishDrag(const WsMouseEvent* release)
{
    if (const auto action = manipulateAction(); action && m_beganDrag) {
        // The posted lambda holds its own copy of the action, because endEvent() below clears the
        // member, possibly before the lambda runs.
        action->finishWithEvent(release);
        // Posted even from the main thread, because this may run inside a tick there.
        standardWorkspace()->postToMainThread([action](auto&) { action->registerUndoName(); });
    }
    endEvent();
}

// Drops the drag without finishing it or registering undo. WsPluginModel::archivePlugin() also
// calls it before it encodes the control.
void WsPluginFactory::endEvent()
{
    m_beganDrag = false;
    m_manipulateAction = nullptr;
}

// ---- Lining up ----

bool WsPluginFactory::locked() const
{
    const auto shelf = this->shelf();
    if (!shelf || !viewState()->isInLayoutState())
        return false;
    // A background object gets no plate here, so the constrainedResize() rule never applies to a
    // plate itself. For other controls invertPanelLocking() flips the rule: constrained and not
    // inverted locks, constrained and inverted does not.
    const auto plate = isBackgroundObject() ? nullptr : backgroundPlate();
    if (isSelectedPlugin() && plate && plate->constrainedResize() != standardWorkspace()->invertPanelLocking())
        return true;

    const auto dragged = shelf->dragPlugin();
    if (!dragged || (dragged.get() == this && isSelectedPlugin()))
        return false;
    const bool isCovered = dragged->unitRect().contains(unitRect());
    // This must come before the test for covering: a dragged plate can cover the controls that
    // stand on it, and they would otherwise count as locked to their own plate.
    if (dragged->isBackgroundObject() && dragged == plate)
        return false;
    if (dragged->isBackgroundObject() && isCovered)
        return true;
    // A plate is locked when the dragged control covers it or is already one of the controls it
    // holds.
    if (isBackgroundObject() && (isCovered || std::ranges::count(holdingPlugins(), dragged) > 0))
        return true;
    return isAligned(
        {dragged->unitRect(), dragged->textUnitHeight()}, {unitRect(), textUnitHeight()}, shelf->manipulationStyle());
}

// ---- Undo ----

WsPluginFactory::UndoSnapshot WsPluginFactory::undoDictionaryForSet(const Controls& controls) const
{
    // This control's model goes along as the undo target, on which registerUndoWithNameShelves()
    // later registers the places.
    UndoSnapshot snapshot {{}, m_pluginModel};
    const auto add = [&places = snapshot.places](const WsPluginFactory& control) {
        // Each model is recorded once. For a plate P that holds A and B, passed together with A,
        // the places are A, B and P, and the second A is skipped.
        if (std::ranges::count(places, control.pluginModel(), &WsPluginPlace::model) == 0)
            places.push_back(
                {control.pluginModel(), control.unitRect(), control.isSelectedPlugin(), control.labelLocation()});
    };
    for (const auto& control : controls) {
        if (!control->shelf())
            logText("No shelf found.");
        for (const auto& held : control->holdingPlugins())
            add(*held);
        add(*control);
    }
    return snapshot;
}

void WsPluginFactory::registerUndoWithNameShelves(
    const QString& name, const std::vector<WsShelfUndoRecord>& shelves)
{
    // The exchange empties m_dragDictionary, so a second call for the same drag registers nothing.
    if (const auto snapshot = m_dragDictionary.exchange(std::nullopt))
        snapshot->undoTarget->registerSizeAndShapeUndo(snapshot->places, name, shelves);
}

// ---- The context menu ----

QMenu* WsPluginFactory::menuForMouseEvent(const WsMouseEvent&)
{
    // The menu is built on the first request and then reused. Without a workspace and an earlier
    // menu the result is null.
    if (!m_contextMenu && standardWorkspace()) {
        m_contextMenu = new QMenu;
        // The action holds the control weakly, since a shared pointer would let the menu keep its
        // own control alive.
        m_contextMenu->addAction(tr("Remove Object"), [control = std::weak_ptr(self(this))] {
            if (const auto alive = control.lock())
                alive->removeSelf();
        });
    }
    return m_contextMenu;
}

void WsPluginFactory::removeSelf()
{
    if (standardWorkspace())
        standardWorkspace()->removeItems({self(this)});
}
