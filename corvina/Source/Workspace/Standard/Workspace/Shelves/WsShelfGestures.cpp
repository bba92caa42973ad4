// Moving and tilting a shelf with the mouse.
#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/Shelves/WsShelfParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

// A band across the window, around the line that lies `depth` units of the stage into the shelf.
QRectF grabRegion(const WsShelf& shelf, float depth)
{
    // Half the height of the band. At a pixel ratio of 1 and a line at y 100.5, the band runs from
    // 96 to 104.
    const float reach = 4 * WsViewState::pixelRatio();
    const auto& workspace = *shelf.standardWorkspace();
    const double width = workspace.viewState()->buildingBlockSize() * shelf.blockSize().width();
    const float y = workspace.projectByMultiplyingMatrixPoint(shelf.transformationMatrix(), {0, depth, 0}).y;
    // Begins one shelf width to the left and is three wide, so it also covers the space on both
    // sides of the shelf.
    return {-width, std::floor(y - reach), 3 * width, 2 * reach};
}

bool isInRegion(const QPointF& point, const QRectF& region)
{
    // The point is brought to whole pixels first, and the far sides of the region are excluded.
    // For a band from 96 to 104, y 97 becomes 96 and is inside, while 105 becomes 104 and is
    // outside.
    const double x = std::rint(point.x()), y = std::floor(point.y() - 1);
    return x >= region.left() && x < region.right() && y >= region.top() && y < region.bottom();
}

}  // namespace

QRectF WsShelf::moveRegion() const { return grabRegion(*this, 0); }

QRectF WsShelf::rotateRegion() const
{
    // The back edge, or the height of the stage in blocks if the shelf is deeper than that.
    return grabRegion(*this, buildingBlockSize() * std::min(currHeight(), float(blockSize().height())));
}

bool WsShelf::isPointInMoveRegion(const QPointF& windowPoint) const { return isInRegion(windowPoint, moveRegion()); }

bool WsShelf::isPointInRotateRegion(const QPointF& windowPoint) const
{
    return isInRegion(windowPoint, rotateRegion());
}

bool WsShelf::isPointInSelectionRegion(const QPointF& windowPoint) const
{
    return !isBackgroundShelf() && (isPointInMoveRegion(windowPoint) || isPointInRotateRegion(windowPoint));
}

bool WsShelf::isPointInActionEvent(const WsMouseEvent& event) const
{
    return displayShelf() && isPointInSelectionRegion(event.location());
}

bool WsShelf::mouseEventRequiresHitTest(const WsMouseEvent&) const
{
    return m_standardWorkspace->viewState()->isInEditState();
}

void WsShelf::invokeMouseAction(WsMouseEvent& event)
{
    using enum WsEventType;
    if (!m_standardWorkspace->viewState()->isInLayoutState())
        return;
    const auto type = event.type();
    // The stage's units become rows: 250 with blocks of 100 is row 2.5.
    const auto pointerRow = float(event.adjustedLocation().y()) / buildingBlockSize();
    if (type == LeftMouseDown)
        beginGesture(event);
    else if (type == LeftMouseDragged && m_gesture->manipulation == WsShelfManipulation::Moving)
        continueMove(pointerRow);
    else if (type == LeftMouseDragged && m_gesture->manipulation == WsShelfManipulation::Rotating)
        continueRotation(pointerRow);
    else if (type == LeftMouseUp || type == RightMouseUp)  // the Meta key may have been pressed meanwhile
        endGesture();
}

void WsShelf::beginGesture(const WsMouseEvent& event)
{
    // Closes a gesture whose release never arrived, so that its undo record and the manager's flag
    // are settled.
    endGesture();
    // Tested first, so tilting wins where the two bands overlap.
    if (isPointInRotateRegion(event.location())) {
        m_gesture->startRotationAngle = m_trueRotationAngle;
        // The distance from the pointer to the shelf's row at the press. continueRotation()
        // subtracts it, so the tilt starts from zero wherever the band was grabbed.
        m_gesture->startDragDelta = row() - float(event.adjustedLocation().y()) / buildingBlockSize();
        m_gesture->manipulation = WsShelfManipulation::Rotating;
    } else if (isPointInMoveRegion(event.location())) {
        startShelfMove();
        // Must follow startShelfMove(), which resets it.
        m_gesture->takesRows = true;
    }
}

void WsShelf::startShelfMove()
{
    m_gesture->oldRow = row();
    m_gesture->startRotationAngle = m_trueRotationAngle;
    m_gesture->didRecordAngle = false;
    // A move that was not begun by grabbing the shelf's own band waits at occupied rows instead of
    // changing places with the shelf there.
    m_gesture->takesRows = false;
    m_gesture->otherShelf.reset();
    m_gesture->manipulation = WsShelfManipulation::Moving;
    m_standardWorkspace->shelfManager()->setIsMovingShelf(true);
    setNeedsCalculate();
}

void WsShelf::continueMove(float pointerRow)
{
    auto& gesture = *m_gesture;
    auto& manager = *m_standardWorkspace->shelfManager();
    const auto shelfInTheWay = [&] {
        // The fraction is cut off, so a pointer at 2.9 asks for row 2.
        const auto other = manager.shelfAtRow(int(pointerRow));
        return other.get() == this ? nullptr : other;
    };
    if (!gesture.takesRows && shelfInTheWay())
        return;
    // A higher row can raise the angle.
    if (!std::exchange(gesture.didRecordAngle, true))
        manager.postUndo(&WsShelfManager::createUndoRotation, {anyPluginModel(), gesture.startRotationAngle});

    // Sends the displaced shelf home before the next one is looked for. The exchange empties the
    // reference, so each displacement is undone once.
    if (pointerRow != gesture.lastReplacedRow)
        if (const auto displaced = std::exchange(gesture.otherShelf, {}).lock(); displaced && !displaced->isTornDown())
            displaced->setRow(gesture.otherShelfRow);
    // The two shelves change places. If a shelf from row 2 is dragged to row 5, the one there goes
    // to row 2; when the drag goes on to row 6, it first returns to row 5.
    if (const auto other = shelfInTheWay()) {
        gesture.otherShelf = other;
        gesture.otherShelfRow = other->row();
        gesture.lastReplacedRow = pointerRow;
        other->setRow(gesture.oldRow);
    }
    setRow(pointerRow);
    // Always starts from the angle at the press and comes after the row, on which the limits
    // depend. A limit met on one row therefore does not stick on the next.
    setTrueRotationAngle(gesture.startRotationAngle);
}

void WsShelf::continueRotation(float pointerRow)
{
    const float depth = currHeight();
    if (depth <= 0)
        return;
    // The row cancels out, leaving how far the pointer has gone down since the press. Pressed at 3
    // on row 5, the delta is 2; with the pointer at 2, this is 5 - 2 - 2 = 1. At a depth of 4 that
    // adds asin(0.25), about 0.253.
    const float wayDown = row() - pointerRow - m_gesture->startDragDelta;
    // Clamped because asin() gives NaN beyond 1, when the pointer goes further than the shelf is
    // deep.
    setTrueRotationAngle(std::asin(std::clamp(wayDown / depth, -1.0F, 1.0F)) + m_gesture->startRotationAngle);
}

void WsShelf::endGesture()
{
    // The exchange makes the end happen once, though a press, a release and a tick can all ask for
    // it.
    const auto ended = m_gesture->manipulation.exchange(WsShelfManipulation::None);
    if (ended == WsShelfManipulation::None)
        return;
    auto& manager = *m_standardWorkspace->shelfManager();
    if (ended == WsShelfManipulation::Moving) {
        manager.setIsMovingShelf(false);
        m_shouldDisplayShelf = true;
    } else if (m_trueRotationAngle != m_gesture->startRotationAngle) {
        // One record covers the whole tilt. A move has posted its own in continueMove().
        manager.postUndo(&WsShelfManager::createUndoRotation, {anyPluginModel(), m_gesture->startRotationAngle});
    }
    m_standardWorkspace->setUpdateMatrix();
}
