// Drags onto the stage: items of the palette, and copies of screen controls.
#include <QGuiApplication>
#include <QMimeData>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Palette/StagePasteboard.h"
#include "corvina/Source/Workspace/Palette/WsPDragProxyPrototype.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/values/GeometryText.h"

namespace {

// Missing entries count as zero, so an empty item has the size 0 by 0.
QSizeF sizeOf(const QVariantMap& item) { return {item["Width"].toFloat(), item["Height"].toFloat()}; }

// An item without the entry counts as one for the panel.
bool isOnShelf(const QVariantMap& item) { return item["SitsOnShelf"].toBool(); }

QRectF around(const WsStandardWorkspace::Controls& controls)
{
    // Without controls, the result is a null rectangle, with its corner at (0, 0).
    QRectF rect;
    for (const auto& control : controls)
        rect |= control->unitRect();
    return rect;
}

// Moves new controls that would cover others of their size, and hide them.
void moveOffOthers(const WsStandardWorkspace::Controls& added, WsStandardWorkspace::Controls others)
{
    // The list may include the new controls, and each of them would otherwise be found to cover
    // itself.
    std::erase_if(others, [&](const auto& control) { return std::ranges::count(added, control) > 0; });
    // Two controls of one size on one shelf count as covering if their horizontal and vertical
    // distances add up to less than 2: (1, 0.5) does, and (1, 1) does not.
    const auto covers = [&](const auto& control) {
        return std::ranges::any_of(others, [&](const auto& other) {
            const auto way = control->renderLocation() - other->renderLocation();
            return other->shelf() == control->shelf() && other->unitSize() == control->unitSize()
                && way.manhattanLength() < 2;
        });
    };
    // Two units each way clear the control just covered, but may lead onto the next one, which is
    // why the caller repeats the step.
    const auto aside = [](const auto& control) {
        return control->unitRect().translated(2, control->sitsOnShelf() ? 2 : -2);
    };
    const auto hasRoom = [&](const auto& control) {
        return control->shelf()->isBackgroundRectInBounds(aside(control));
    };
    // The new controls move together, so their arrangement stays. On the panel, with others at
    // (10, 20) and (12, 18), a new control at (10, 20) ends at (14, 16). If one of them has no
    // room for the next step, they stay where they are, even if they still cover something.
    while (std::ranges::any_of(added, covers) && std::ranges::all_of(added, hasRoom))
        for (const auto& control : added)
            control->setUnitRect(aside(control));
}

}  // namespace

QVariantMap WsStandardWorkspace::draggingPlist() const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return m_dragging->draggingPlist;
}

void WsStandardWorkspace::setDraggingPlist(const QVariantMap& plist)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    m_dragging->draggingPlist = plist;
    // A stored problem keeps continueDrag() from placing the item, so new drag data has to clear
    // it.
    m_dragging->problem = {};
}

// The reference shows later changes too: a caller that needs the text beyond the next step of the
// drag has to copy it.
const QString& WsStandardWorkspace::draggingProblem() const { return m_dragging->problem; }

QPointF WsStandardWorkspace::dragHoldPoint() const
{
    // The point is relative to the place of the dragged control, and is written under the same
    // lock together with that control.
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return m_dragging->holdPoint;
}

void WsStandardWorkspace::setHitShelf(const std::shared_ptr<WsShelf>& shelf)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    m_dragging->hitShelf = shelf;
}

// ---- The steps of a drag ----

bool WsStandardWorkspace::setDragAtLocationWithPasteboard(const QPointF& location, const QMimeData& pasteboard)
{
    if (!viewState()->isInLayoutState())
        return false;
    // A copy, to tell after the step whether controls were placed, replaced or taken back. The
    // selection is reported just in that case, and after both guards have ended.
    const auto before = m_dragging->placedItem;
    {
        const MultiPluginElementOp quiet(*this);
        const EditingLock betweenTicks(*this);
        continueDrag(location, pasteboard);
    }
    if (m_dragging->placedItem != before)
        selectionChanged();
    return !m_dragging->placedItem.empty();
}

void WsStandardWorkspace::continueDrag(const QPointF& location, const QMimeData& pasteboard)
{
    auto& drag = *m_dragging;
    WsMouseEvent event(
        {.type = WsEventType::LeftMouseDragged, .modifiers = QGuiApplication::keyboardModifiers()}, location);
    setAdjustLocationInEvent(event);
    event.setDragAndDropEvent(true);

    const auto size = sizeOf(draggingPlist());
    // The moving shelf is left out of the search, since it lies under the pointer itself. If
    // another shelf is there, the move ends, and the change of shelf below can take place.
    if (drag.startedShelfMove
        && m_shelfManager->shelfExistsForDragLocationAndSizeIgnoring(location, size, drag.hitShelf))
        drag.startedShelfMove = false;
    auto shelf = m_shelfManager->shelfForDragLocationAndSize(location, size);
    if (!drag.startedShelfMove && shelf != drag.hitShelf) {
        // Controls placed on a real shelf are removed here and made again for the new shelf.
        // Controls placed on the panel stay, and just the hit shelf changes.
        if (!drag.placedItem.empty() && drag.hitShelf && !drag.hitShelf->isBackgroundShelf()) {
            takeBackDraggedItem();
            shelf = m_shelfManager->shelfForDragLocationAndSize(location, size);  // an emptied shelf was removed
        }
        m_shelfManager->setIsMovingShelf(false);
        setHitShelf(shelf);
    }
    // After a failure the item is not tried again at each movement of the pointer;
    // setDraggingPlist() allows it anew. A place that merely has no room leaves no problem, so the
    // next movement tries again.
    if (drag.placedItem.empty() && drag.hitShelf && drag.problem.isNull())
        placeDraggedItem(event, pasteboard);

    // This also runs in the step that placed the item, so a new shelf or control follows the
    // pointer from its first event.
    if (drag.startedShelfMove)
        drag.hitShelf->invokeMouseAction(event);
    if (drag.draggingPlugin && !drag.draggingPlugin->isTornDown())
        drag.draggingPlugin->doLeftMouseDragged(event);
}

void WsStandardWorkspace::placeDraggedItem(const WsMouseEvent& event, const QMimeData& pasteboard)
{
    auto& drag = *m_dragging;
    const auto shelf = drag.hitShelf;
    const auto item = draggingPlist();
    const auto size = sizeOf(item);
    const auto pointer = shelf->unrestrictedBlockLocationConvertingPoint(event.location());
    // The item is centred on the pointer, and rounded to whole units: a pointer at 20.3 and a
    // width of 7 give 16.8, and so 17.
    const QPointF origin(std::rint(pointer.x() - size.width() / 2), std::rint(pointer.y() - size.height() / 2));
    shelf->setHitPointAtDragLocationAndDragPlist(event.location(), item);
    // True for a shelf item over a real shelf, and for a panel item over the panel. Room is tested
    // for these cases alone, since a shelf item over the panel gets a shelf of its own.
    const bool suitsShelf = isOnShelf(item) != shelf->isBackgroundShelf();
    if (suitsShelf && !shelf->isRectInDropBounds({origin, size}))
        return;

    // Read before the item is made, because that clears the selection. takeBackDraggedItem()
    // restores it from here.
    const auto selected = keyPluginElementsSet();
    const bool isCopy = pasteboard.data(pasteboardType::pluginSource) == WsPDragProxyPrototype::className;
    // Copies appear where the originals are, and follow the pointer from there.
    const auto controls = isCopy ? pasteOntoShelf(pasteboard.data(pasteboardType::pluginDragCopy), {}, pointer, shelf)
                                 : createItemAtLocationInShelf(event.location(), shelf);
    if (controls.empty())
        return;
    drag.placedItem = controls;
    drag.selectedBefore = selected;
    if (!suitsShelf && isOnShelf(item)) {
        // The controls may stand on another shelf than the one that was hit, and the later steps
        // have to address that one.
        setHitShelf(controls.front()->shelf());
        // A shelf that has only these controls follows the pointer. A shelf with other controls stays.
        drag.startedShelfMove = drag.hitShelf->pluginCount() == int(controls.size());
        if (drag.startedShelfMove)
            drag.hitShelf->startShelfMove();
    }

    // If the pointer is over none of the new controls, the first one leads the drag.
    const auto held = std::ranges::find_if(controls, [&](const Control& each) { return each->isPointInEvent(event); });
    const auto dragged = held == controls.end() ? controls.front() : *held;
    // Of several controls, the pointer holds one in particular.
    QRectF aroundHeld;
    for (const auto& offset : item["OffsetUnitRects"].toMap())
        aroundHeld |= rectFromText(offset.toString());
    // The offset rectangles surround the held control, whose own corner is their zero point. If
    // they begin at (-5, -3), and the placed controls at (20, 10), the held one begins at (25,
    // 13).
    const auto heldOrigin = around(controls).topLeft() - aroundHeld.topLeft();
    // The stored drag point counts from the middle: a size of 10 by 6 and an offset of (2, -1)
    // give (7, 2).
    const auto pointInHeld =
        QPointF(size.width(), size.height()) / 2 + pointFromText(item["OffsetDragPoint"].toString());
    {
        // The control and its hold point change under one lock, so that dragHoldPoint() cannot get
        // a point that belongs to another control.
        const std::lock_guard lock(drag.keyElementMonitor);
        drag.draggingPlugin = dragged;
        drag.holdPoint = heldOrigin + pointInHeld - dragged->renderLocation();
    }
    dragged->startDragWithEventHandleObjects(event, WsSelectionHandle::JustCreated, controls);
}

void WsStandardWorkspace::takeBackDraggedItem()
{
    // The member is emptied under the lock, but endEvent() is called without it, since other
    // methods of the drag take the same lock.
    std::unique_lock lock(m_dragging->keyElementMonitor);
    const auto dragged = std::exchange(m_dragging->draggingPlugin, nullptr);
    lock.unlock();
    if (dragged)
        dragged->endEvent();
    // Emptying the list lets continueDrag() place the item again. The earlier selection returns
    // after the removal, without controls that were torn down meanwhile.
    if (const auto placed = std::exchange(m_dragging->placedItem, {}); !placed.empty()) {
        removeItems(placed);
        cleanupPlugins();
        for (const auto& control : std::exchange(m_dragging->selectedBefore, {}))
            if (!control->isTornDown())
                _addKeyPluginElement(control);
        selectionChanged();
    }
}

void WsStandardWorkspace::finishDraggingTargetAtLocation(const QPointF& location)
{
    const EditingLock betweenTicks(*this);
    // This clears the problem text as well, so a caller who wants to show draggingProblem() must
    // read it before the drag is finished.
    setDraggingPlist({});
    // The controls are merely forgotten here, and so stay on the stage.
    m_dragging->placedItem.clear();
    m_dragging->selectedBefore.clear();
    std::unique_lock lock(m_dragging->keyElementMonitor);
    // Both are taken out of the shared state before the release events go out, so the drag no
    // longer refers to them while they react.
    const auto dragged = std::exchange(m_dragging->draggingPlugin, nullptr);
    const auto shelf = std::exchange(m_dragging->hitShelf, nullptr);
    lock.unlock();

    WsMouseEvent release({.type = WsEventType::LeftMouseUp}, location);
    setAdjustLocationInEvent(release);
    if (dragged && !dragged->isTornDown())
        dragged->doLeftMouseUp(release);
    if (shelf && !shelf->isTornDown())
        shelf->invokeMouseAction(release);
    regroupBackgroundObjects();
    m_shelfManager->setIsMovingShelf(false);
    // Reset after the release events, so isMovingShelf() still answers for this drag while they
    // are handled.
    m_dragging->startedShelfMove = false;
    setNeedsCalculate();
}

void WsStandardWorkspace::resetDraggingTarget()
{
    const EditingLock betweenTicks(*this);
    // The order matters: finishing first would forget the placed controls, and they would stay on
    // the stage. The shelf that was hit still gets its release from the second call.
    takeBackDraggedItem();
    finishDraggingTargetAtLocation({});
}

// ---- Making the item ----

WsStandardWorkspace::Controls WsStandardWorkspace::createItemAtLocationInShelf(
    const QPointF& location, std::shared_ptr<WsShelf> shelf)
{
    if (!viewState()->isInLayoutState())
        return {};
    Controls made;
    {
        const MultiPluginElementOp quiet(*this);
        const EditingLock betweenTicks(*this);
        removeAllKeyPluginElements();
        // A null shelf stands for the panel.
        made = createItem(location, shelf ? shelf : m_shelfManager->backingShelf());
        moveOffOthers(made, selectableViewItems());
    }
    // Reported even if nothing was made, as the selection was cleared in any case. Both guards
    // have ended by now.
    selectionChanged();
    return made;
}

WsStandardWorkspace::Controls WsStandardWorkspace::createItem(const QPointF& location, std::shared_ptr<WsShelf> shelf)
{
    const auto item = draggingPlist();
    const auto pointer = shelf->hitPointAtDragLocation(location, isOnShelf(item), {0, 0});
    // A meta item is an archive of several controls. The offset brings the middle of their
    // rectangle to the pointer: a middle at (30, 20) and a pointer at (50, 25) give (20, 5).
    if (item["MetaType"].toBool()) {
        const auto middle = rectFromText(item["keyPluginElementsRect"].toString()).center();
        return pasteOntoShelf(item["ArchiveData"].toByteArray(),
            {.offsetLocation = pointer - middle, .asMetaObject = true}, pointer, shelf);
    }
    // Shelf items are centred across, but take the height of the pointer as it is. With the
    // pointer at (3, 10) and a size of 8 by 4, the origin is (0, 8) on the panel and (0, 10) for a
    // shelf item.
    const auto size = sizeOf(item);
    // The shelf manager makes nothing to the left of the stage, though a wide control may be held there by its middle.
    const QPointF origin(
        std::max(pointer.x() - size.width() / 2, 0.0), pointer.y() - (isOnShelf(item) ? 0 : size.height() / 2));
    const auto control = m_shelfManager->createPluginWithPlist(item, nullptr, origin, size, false, shelf);
    // No problem is stored, so a drag tries again at the next movement.
    if (!control)
        return {};
    addViewItems({control});
    return {control};
}

// Controls from a shelf that come to the panel get a shelf of their own under the pointer.
WsStandardWorkspace::Controls WsStandardWorkspace::pasteOntoShelf(
    const QByteArray& data, PastePlace place, const QPointF& pointer, const std::shared_ptr<WsShelf>& shelf)
{
    // During a drag, an item near the edge is to be pushed inwards, and not refused as a repeated
    // paste would be.
    place.resetToCenterIfOutsideBounds = false;
    // The fraction of the pointer's height is cut off: 7.8 gives row 7. In the other case, an
    // archive of panel controls ignores the chosen shelf and goes to the backing shelf.
    if (shelf->isBackgroundShelf() && isOnShelf(draggingPlist()))
        place.shelfRow = int(pointer.y());
    else
        place.inShelf = shelf;
    return addObjectsFromEncodedData(data, place, &m_dragging->problem);
}
