// Which object a mouse event is for, and what a click does to the selection before the object gets it.
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

using Targets = std::vector<WsEvent::Target>;
using enum WsEventType;

bool isPress(WsEventType type) { return type == LeftMouseDown || type == RightMouseDown || type == OtherMouseDown; }

bool isRelease(WsEventType type) { return type == LeftMouseUp || type == RightMouseUp || type == OtherMouseUp; }

// A handle of any candidate wins over the body of another.
WsEvent::Target firstHit(const Targets& candidates, const WsMouseEvent& event)
{
    // The first pass asks the candidates for their handles, and the second for their bodies.
    // Within a pass, the earlier candidate wins, so the order from _mouseCandidates() counts.
    for (const auto hits :
        {&LiveClickEventHandlerProtocol::isPointInActionEvent, &LiveClickEventHandlerProtocol::isPointInEvent})
        for (const auto& candidate : candidates)
            if (candidate->acceptsFocus() && (*candidate.*hits)(event))
                return candidate;
    return nullptr;
}

// Controls stand out from the panel, so that the order in which they are drawn is not seen. There the smaller one is in
// front: the box of a name is wide, and mostly empty.
bool isDrawnInFront(const WsDrawingOrder& order, const WsDrawingOrder& other)
{
    // Smallness decides between two controls that differ in it. In the other cases, the one later
    // in the drawing order is in front.
    const bool standOut = order.layer == WsStageLayer::Controls && other.layer == WsStageLayer::Controls;
    return standOut && order.smallness != other.smallness ? order.smallness > other.smallness : other < order;
}

auto handOver(void (WsStandardWorkspaceController::*set)(const WsTrackingRects&), WsTrackingRects rects, bool refresh)
{
    // The function runs later on the main thread, so it holds copies of the rectangles. The
    // controller is looked up at that time, and may be gone.
    return [=](WsStandardWorkspace& workspace) {
        auto* controller = workspace.workspaceManager().standardWorkspaceController();
        if (!controller)
            return;
        (controller->*set)(rects);
        if (refresh)
            controller->updatePluginTrackingRects();
    };
}

// A click on the bar of a sound, above the keys, shows which keys play it.
void showKeyRangeAt(const WsStandardWorkspace& workspace, const QPointF& pixel)
{
    auto* window = workspace.workspaceManager().document()->mainWindowController();
    if (const auto layer = window ? workspace.keyboardLayerAt(pixel) : nullptr)
        window->mixerViewController()->showKeyRange(*layer);
}

}  // namespace

std::shared_ptr<WsKeyboardLayer> WsStandardWorkspace::keyboardLayerAt(const QPointF& pixel) const
{
    // The first keyboard with a layer at this place answers. Other controls are passed over.
    for (const auto& control : viewObjects()) {
        const auto keyboard = std::dynamic_pointer_cast<WsPKBPlugin>(control);
        if (auto layer = keyboard ? keyboard->layerAt(pixel) : nullptr)
            return layer;
    }
    return nullptr;
}

// In the order in which the mouse tries them. The caller has the view items locked.
Targets WsStandardWorkspace::_mouseCandidates(const WsMouseEvent& event) const
{
    const auto state = viewState();
    // The render order decides first, and the drawing order settles ties.
    const auto isInFront = [](const Control& a, const Control& b) {
        const int rows = a->sortByRenderOrder(*b);
        return rows == 0 ? isDrawnInFront(a->drawingOrder(), b->drawingOrder()) : rows < 0;
    };
    auto plates = m_pluginGroups->backgroundObjectsSet();
    std::ranges::stable_sort(plates, isInFront);
    // In the edit state, the Alt key reaches the plates beneath the controls: neither controls nor
    // shelves are candidates then.
    if (state->isInEditState() && event.modifierFlags() & Qt::AltModifier)
        return {plates.begin(), plates.end()};

    // A copy, because the loop below walks the original while it erases from this list.
    auto controls = m_viewItems;
    for (const auto& control : m_viewItems) {
        const auto keyboard = std::dynamic_pointer_cast<WsPKBPlugin>(control);
        // Outside the layout state, a keyboard whose bar is at this place takes away the controls
        // with a lower render order, so they cannot get the click.
        if (keyboard && !state->isInLayoutState() && keyboard->hidesWithBar(event.location()))
            std::erase_if(controls, [&](const Control& each) { return each->renderOrder() < keyboard->renderOrder(); });
    }
    std::ranges::stable_sort(controls, isInFront);
    // A selected control comes before the others even if it lies beneath them, except in a
    // performance. The partition is stable and follows the sort, so the order from front to back
    // holds within both groups.
    if (!state->isPerforming())
        std::ranges::stable_partition(controls, &WsPluginFactory::isSelectedPlugin);
    Targets candidates(controls.begin(), controls.end());
    // Plates come after the controls, so they get a click that no control takes. Shelves come
    // last, or before everything if the mouse prefers them.
    if (state->isInLayoutState()) {
        const auto shelves = m_shelfManager->orderedShelves();
        candidates.insert(candidates.end(), plates.begin(), plates.end());
        candidates.insert(
            m_dragging->mouseHitPrefersShelves ? candidates.begin() : candidates.end(), shelves.begin(), shelves.end());
    }
    return candidates;
}

WsEvent::Target WsStandardWorkspace::targetObjectForEvent(const WsMouseEvent& event)
{
    // Held for the whole search, as _mouseCandidates() reads the view items without a lock of its
    // own.
    const std::shared_lock reading(m_viewItemsRWLock);
    // Drags and releases are not searched for: they go to the object of the last press, even if
    // the pointer has left it.
    const bool searches = isPress(event.type()) || event.type() == ScrollWheel;
    const auto hit = searches ? firstHit(_mouseCandidates(event), event) : nullptr;
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    if (!searches)
        return m_dragging->lastTargetObject;
    // Scrolling goes to the object under the pointer, but starts no drag, so nothing is remembered
    // for later events.
    m_dragging->lastTargetObject = event.type() == ScrollWheel ? nullptr : hit;
    return hit;
}

bool WsStandardWorkspace::mouseEvent(const std::shared_ptr<WsMouseEvent>& event)
{
    if (selectableObjectsHidden())
        return false;
    setAdjustLocationInEvent(*event);
    // The target is set before a release clears the remembered object, so the release can still
    // reach the object that got the press.
    event->autoSetTargetObjectInStandardWorkspace(*this);
    if (isRelease(event->type())) {
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        m_dragging->lastTargetObject.reset();
    }

    const bool isLayout = viewState()->isInLayoutState();
    const bool isEdit = viewState()->isInEditState();
    // The keypad flag tells where a key is, and does not count as a held modifier.
    const auto keys = event->modifierFlags() & ~Qt::KeypadModifier;
    const auto control = std::dynamic_pointer_cast<WsPluginFactory>(event->targetObject());
    // Read before the selection changes below, because the first click on a control is treated
    // differently from later ones.
    const bool wasSelected = control && control->isSelectedPlugin();
    if (!event->targetObject() && (isLayout || isEdit)) {
        // In the layout state, a held modifier keeps the selection, so the rubber band can start
        // from it.
        if (isEdit || !keys)
            removeAllKeyPluginElements();
        if (isEdit && event->type() == LeftMouseDown)
            showKeyRangeAt(*this, event->location());
        if (isLayout)
            mouseDragSelection(*event);
        if (auto* controller = m_workspaceManager->standardWorkspaceController(); controller && isLayout)
            controller->setInMouseDrag(true);
        return true;
    }
    // With a modifier held in the layout state, the selection is left as it is here, and the event
    // goes on to the queue.
    if (control && !wasSelected && (isEdit || (isLayout && !keys)))
        setKeyPluginElement(control);
    if (control && !wasSelected && isEdit) {  // the first click only selects
        m_dragging->inAction = true;
        return false;
    }

    if (event->type() == LeftMouseDown) {
        // Shift may be held as well, but Control with Alt does not ask for a handle.
        const bool wantsHandle = (keys & (Qt::AltModifier | Qt::ControlModifier)) == Qt::AltModifier;
        const auto hasHandle = [&](const Control& key) {
            return key->acceptsFocus() && key->isPointInActionEvent(*event);
        };
        // Any selected control with a handle at this place will do, and it need not be the target.
        // Without one, a press with Alt ends here and is not queued.
        m_dragging->inAction = wantsHandle && std::ranges::any_of(keyPluginElementsSet(), hasHandle);
        if (wantsHandle && !inAction())
            return false;
    }
    eventQueue().addEvent(event);
    // In the edit state, an unselected control has returned above. What gives false here is a
    // target that is not a WsPluginFactory.
    return wasSelected || !isEdit;
}

bool WsStandardWorkspace::inAction() const { return m_dragging->inAction; }

void WsStandardWorkspace::setMousePrefersShelves(bool prefers) { m_dragging->mouseHitPrefersShelves = prefers; }

bool WsStandardWorkspace::invertPanelLocking() const { return m_dragging->invertPanelLocking; }

void WsStandardWorkspace::setInvertPanelLocking(bool inverts)
{
    // The exchange gives the previous value, so setting the same value again causes no update.
    if (m_dragging->invertPanelLocking.exchange(inverts) != inverts)
        setUpdateMatrix();  // the tick also collects the tracking rectangles then
}

bool WsStandardWorkspace::isMovingShelf() const { return m_dragging->startedShelfMove; }

// ---- The rubber band ----

void WsStandardWorkspace::mouseDragSelection(WsMouseEvent& event)
{
    auto& band = *m_dragging;
    const bool isLayout = viewState()->isInLayoutState();
    // A band that has begun must be able to end, even if the objects were hidden or the layout
    // state was left meanwhile.
    const bool ends = band.inSelectDrag && isRelease(event.type());
    if (selectableObjectsHidden() && !ends)
        return;
    if (event.type() == LeftMouseDown && isLayout && !band.inSelectDrag) {
        setAdjustLocationInEvent(event);
        band.inSelectDrag = true;
        // The origin is kept as a place on the stage and the other end as a pixel, because
        // followRubberBand() projects the origin anew.
        band.dragOrigin = event.adjustedLocation();
        band.dragPixel = event.location();
        band.dragKeyPluginElements = keyPluginElementsSet();
    } else if (ends || (event.type() == LeftMouseDragged && isLayout && band.inSelectDrag)) {
        // The release counts as a last movement, so the selection matches the place where the
        // button was let go.
        band.dragPixel = event.location();
        followRubberBand();
    }
    if (ends) {
        // The band ends after the selection was updated for the last time, and the saved selection
        // is needed no longer.
        setDragShowRect(std::nullopt);
        band.dragKeyPluginElements.clear();
        band.inSelectDrag = false;
        selectionChanged();
    }
}

// The view can be scrolled and zoomed meanwhile: the band begins at a place on the stage, and ends at the pointer.
void WsStandardWorkspace::followRubberBand()
{
    const auto& band = *m_dragging;
    WsMouseEvent pointer({.type = LeftMouseDragged}, band.dragPixel);
    setAdjustLocationInEvent(pointer);
    const auto origin = projectPointToWindowWithMatrix(
        {float(band.dragOrigin.x()), float(band.dragOrigin.y()), 0}, calcDisplayMatrix());
    // The selection is tested in pixels. Dragging from (50, 40) to (20, 10) gives negative sizes,
    // and normalizing turns them into (20, 10) of 30 by 30.
    dragSelectPluginElements(QRectF(origin, band.dragPixel).normalized());
    // What is shown is given in places on the stage, unlike the rectangle above.
    setDragShowRect(QRectF(band.dragOrigin, pointer.adjustedLocation()));
}

// ---- Tracking rectangles ----
//
// They are passed to the controller on the main thread, where it cannot be destroyed meanwhile.

bool WsStandardWorkspace::collectsTrackingRects() const
{
    // While the band is drawn, the selection can change at each movement, so the rectangles are
    // left alone until it ends.
    return viewState()->isInLayoutState() && !m_dragging->inSelectDrag;
}

void WsStandardWorkspace::updateShelfTrackingRects(bool refresh)
{
    if (collectsTrackingRects())
        postToMainThread(handOver(
            &WsStandardWorkspaceController::setShelfTrackingRects, m_shelfManager->trackingRects(), refresh));
}

void WsStandardWorkspace::updatePluginTrackingRects(bool refresh)
{
    if (!collectsTrackingRects())
        return;
    WsTrackingRects all;
    for (const auto& control : keyPluginElementsSet()) {
        const auto own = control->trackingRects();
        // Rectangles that several controls have under one key are joined, and do not replace each
        // other.
        for (const auto& [key, rects] : own.asKeyValueRange())
            all[key] += rects;
    }
    postToMainThread(handOver(&WsStandardWorkspaceController::setPluginTrackingRects, all, refresh));
}

void WsStandardWorkspace::updateAllTrackingRects()
{
    // The shelves are handed over without a refresh, so the one that follows the second call
    // covers both sets.
    updateShelfTrackingRects(false);
    updatePluginTrackingRects(true);
}
