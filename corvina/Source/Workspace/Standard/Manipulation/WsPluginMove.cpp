/*
 * Moves the selected controls by one common displacement, measured from the press and not from the
 * previous event, so errors do not add up. Each event turns the pointer into a displacement, snaps
 * it, limits it to the stage and applies it to the controls and those their plates carry. If the
 * selection mixes shelves and panel, the shelves themselves change rows and their controls keep
 * their height on them. The areas and rows for this are gathered per shelf in the constructor.
 */
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginMove.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

WsPluginMove::WsPluginMove(Control plugin, Controls objects, const WsMouseEvent& event)
    : WsPluginManipulate(std::move(plugin), std::move(objects), WsAlignmentFlag::EdgesAndCenters, event)
{
    const auto controls = operationSet();
    // Unites the rectangles shelf by shelf, so that withinStage() can test one area for each. The
    // first control found on a shelf supplies the model for its undo record.
    for (const auto& control : controls) {
        m_isMixed |= control->sitsOnShelf() != controls.front()->sitsOnShelf();
        const auto shelf = control->shelf();
        if (const auto known = std::ranges::find(m_shelfAreas, shelf, &ShelfArea::shelf); known != m_shelfAreas.end())
            known->area |= control->unitRect();
        else if (shelf)
            m_shelfAreas.push_back({shelf, control->unitRect(), {control->pluginModel(), shelf->row()}});
    }
    // In a mixed selection m_shelf may move during the drag, and a pointer measured on it would
    // shift along with it.
    m_originatingShelf = m_isMixed ? m_standardWorkspace.shelfManager()->backingShelf() : m_shelf;

    // Needs m_originatingShelf, set above. Pressed at 5.5 on a control that starts at 4, the
    // pointer holds it at 1.5.
    m_mouseDragDelta = m_isDrop ? m_standardWorkspace.dragHoldPoint()
                                : unrestrictedMousePointForLocation(event.location()) - m_originalRect.topLeft();
}

bool WsPluginMove::movesWhole(const WsShelf& shelf) const { return m_isMixed && !shelf.isBackgroundShelf(); }

QPointF WsPluginMove::unrestrictedMousePointForLocation(const QPointF& location) const
{
    return m_originatingShelf->unrestrictedBlockLocationConvertingPoint(location);
}

void WsPluginMove::continueWithEvent(const WsMouseEvent& event)
{
    auto way = withinStage(snappedDisplacement(event));
    // The longer way wins: (3, -1) becomes (3, 0). A tie goes to the vertical.
    if (event.trueModifierFlags() & Qt::ShiftModifier)
        way = std::abs(way.x()) > std::abs(way.y()) ? QPointF(way.x(), 0) : QPointF(0, way.y());

    for (const auto& control : operationSet()) {
        // While a shelf is being moved, the control keeps its present height; the controls it
        // carries do not.
        place(*control, way, m_standardWorkspace.isMovingShelf());
        for (const auto& held : carriedBy(*control))
            place(*held, way, false);
    }
    for (const auto& [shelf, area, originalRow] : m_shelfAreas)
        if (movesWhole(*shelf) && !shelf->isTornDown())
            shelf->_setRow(shelf->rowInView(originalRow.value + float(way.y())));
}

QPointF WsPluginMove::snappedDisplacement(const WsMouseEvent& event)
{
    using namespace WsAlignmentFlag;
    const auto origin = unrestrictedMousePointForLocation(event.location()) - m_mouseDragDelta;
    const auto [diff, flags] = adjustDiffWithRect({origin, m_plugin->unitSize()}, event);
    // With snapping, the position is that of the snapped feature, not of the control's origin.
    const QPointF feature(m_originalRect.width()
            * (flags & RightEdge               ? 1
                    : flags & HorizontalCenter ? 0.5
                                               : 0),
        m_originalRect.height()
            * (flags & TopEdge               ? 1
                    : flags & VerticalCenter ? 0.5
                                             : 0));
    // Take a control 4 wide at 2, held 1 from its left. If its right edge sticks to a guide at 10,
    // `diff` is 10 - 2 - 1 = 7, and 7 + 1 - 4 = 4 moves it to 6, so that it ends at 10.
    return diff + m_mouseDragDelta - feature;
}

QPointF WsPluginMove::withinStage(QPointF way) const
{
    const auto correction = [](double low, double high, double limit) {
        // Only whole blocks count: with a limit of 12.8, a high end of 12.5 gives -0.5, and a low
        // end of -0.5 gives +0.5.
        return std::max(-low, 0.0) - std::max(high - std::floor(limit), 0.0);
    };
    for (const auto& [shelf, area, originalRow] : m_shelfAreas) {
        // Uses the way as corrected for the shelves before, so their limits add up.
        const auto moved = area.translated(way);
        way.rx() += correction(moved.left(), moved.right(), shelf->blockSize().width());
        // Such a shelf moves itself, so its controls' height on it sets no limit.
        if (movesWhole(*shelf))
            continue;
        way.ry() += correction(moved.top(), moved.bottom(), shelf->blockSize().height());
        if (!shelf->isBackgroundShelf())
            way.setY(std::min(way.y(), shelf->maxHeightRespectingBounds() - area.bottom()));
    }
    return way;
}

void WsPluginMove::place(WsPluginFactory& control, const QPointF& displacement, bool keepsY) const
{
    const auto start = original(control).unitRect.topLeft();
    // In a mixed selection the shelf's own row change carries this control vertically; adding the
    // displacement would move it twice.
    const double y = start.y() + (m_isMixed && control.sitsOnShelf() ? 0 : displacement.y());
    control.setRenderLocation(
        {std::max(start.x() + displacement.x(), 0.0), keepsY ? control.renderLocation().y() : std::max(y, 0.0)});
}

WsPluginManipulate::Control WsPluginMove::dragPlugin() const
{
    // A dropped control is shown itself, even above a plate that would otherwise stand in for it.
    return m_isDrop ? m_plugin : WsPluginManipulate::dragPlugin();
}

bool WsPluginMove::hasChangedSomething() const
{
    const auto hasMoved = [this](const ShelfArea& moved) {
        // The controls on such a shelf keep their places on it, so only the row reveals the move.
        return movesWhole(*moved.shelf) && moved.shelf->row() != moved.originalRow.value;
    };
    return !m_isDrop && (WsPluginManipulate::hasChangedSomething() || std::ranges::any_of(m_shelfAreas, hasMoved));
}

std::vector<WsShelfUndoRecord> WsPluginMove::movedShelves() const
{
    std::vector<WsShelfUndoRecord> records;
    for (const auto& moved : m_shelfAreas)
        if (movesWhole(*moved.shelf))
            records.push_back(moved.originalRow);
    return records;
}
