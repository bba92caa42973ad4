// The mouse and the keyboard in the graph.
#include <QApplication>
#include <QCursor>
#include <QKeyEvent>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelToolTip.h"
#include "corvina/Source/UI/Drawing/WsGeometry.h"

namespace {

// Measured vertically only, from the mouse to the curve at the same input.
constexpr double curveReach = 15;

// Shift is an alternative, as many window managers use Alt themselves.
bool isAlternate(const QMouseEvent& event) { return event.modifiers() & (Qt::AltModifier | Qt::ShiftModifier); }

bool isDeleteKey(int key) { return key == Qt::Key_Backspace || key == Qt::Key_Delete; }
bool isArrowKey(int key)
{
    return key == Qt::Key_Left || key == Qt::Key_Right || key == Qt::Key_Up || key == Qt::Key_Down;
}
bool isOwnKey(const QKeyEvent& event)
{
    // Combinations with these modifiers are left to shortcuts. Shift is not among them, so
    // Shift+Delete still belongs to the graph.
    return !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))
        && (isDeleteKey(event.key()) || isArrowKey(event.key()) || event.key() == Qt::Key_Escape);
}

// Limits the distance, so that no point leaves the graph.
double clampedMove(const TransformGraph& graph, double WsGraphPoint::*coordinate, double distance)
{
    // Each selected point narrows the distance further, so the point closest to an edge decides
    // for the whole group. With points at 0.2 and 0.9, a distance of 0.3 passes the first one
    // unchanged and is cut to 0.1 by the second. As the coordinates lie between 0 and 1, the
    // limits include 0 and the direction cannot reverse.
    for (const auto& point : graph)
        if (point.isSelected)
            distance = std::clamp(distance, -(point.*coordinate), 1 - point.*coordinate);
    return distance;
}

}  // namespace

// ---- Events --------------------------------------------------------------------------------------------------------

bool WsEditableGraph::event(QEvent* event)
{
    // Accepting this event makes Qt deliver the key as a normal key press instead of triggering a
    // shortcut, so Delete reaches the graph even if a menu uses it as well.
    if (event->type() == QEvent::ShortcutOverride && isOwnKey(*static_cast<QKeyEvent*>(event))) {
        event->accept();
        return true;
    }
    // A gesture left behind would make the next move with the left button continue an old drag.
    if (event->type() == QEvent::EnabledChange || event->type() == QEvent::Hide)
        dropGesture();  // the release event goes to another widget
    return QWidget::event(event);
}

void WsEditableGraph::mousePressEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton && window()->isActiveWindow() && m_editable)
        press({event->position().x(), height() - event->position().y()}, isAlternate(*event), false);
}

void WsEditableGraph::mouseDoubleClickEvent(QMouseEvent* event)
{
    // Qt sends this event instead of the second press. On a free place, the first click has
    // already added a point, so this press hits its knob and the release then asks for the editor.
    if (event->button() == Qt::LeftButton && window()->isActiveWindow() && m_editable)
        press({event->position().x(), height() - event->position().y()}, isAlternate(*event), true);
}

void WsEditableGraph::mouseMoveEvent(QMouseEvent* event)
{
    const QPointF place(event->position().x(), height() - event->position().y());
    // Stored even if the graph cannot be edited, because the tooltip and the debug display need
    // it.
    m_mouse = place;
    if (m_gesture && m_editable && event->buttons() & Qt::LeftButton)
        drag(place);
    updateToolTip();
}

void WsEditableGraph::leaveEvent(QEvent*)
{
    m_mouse.reset();
    updateToolTip();
}

void WsEditableGraph::keyPressEvent(QKeyEvent* event)
{
    if (!m_editable)
        return;
    // Escape is handled before the other keys and works on two levels: it ends a running gesture,
    // and without one it asks for the view to be closed.
    if (event->key() == Qt::Key_Escape)
        cancelOperation();
    else if (isDeleteKey(event->key()))
        deleteSelection();
    else if (!isOwnKey(*event))
        QWidget::keyPressEvent(event);
}

// ---- Press ---------------------------------------------------------------------------------------------------------

void WsEditableGraph::press(QPointF place, bool isAlternate, bool isDoubleClick)
{
    // A point added by the previous click may not have been painted yet and would have no
    // rectangle to hit.
    layoutPoints();
    // `before` is the graph as it was before the press changed anything. The release compares with
    // it, and dropGesture() returns to it.
    Gesture gesture {.before = m_graphPoints, .start = place, .isDoubleClick = isDoubleClick};
    selectByPress(gesture, isAlternate);
    update();
    if (isAlternate && (gesture.target == Gesture::Segment || gesture.target == Gesture::Curve)) {
        // The click itself is a command, so a drag after it has no effect.
        m_gesture.reset();
        return gesture.target == Gesture::Curve ? straightenCurve() : makeCurve();
    }
    // `saved` already includes the selection and the bend made by the press. Each step of a drag
    // starts from it, and Escape returns to it.
    gesture.saved = m_graphPoints;
    if (gesture.point >= 0)
        gesture.offset = m_graphPoints[gesture.point].currentPoint - place;
    m_gesture = gesture;
    updateToolTip();
}

// Determines the target of the press, and selects it.
void WsEditableGraph::selectByPress(Gesture& gesture, bool isAlternate)
{
    // The flag is cleared for any press and set again only by pressSegment(), which still needs
    // the old value.
    const bool wasLineSelection = std::exchange(m_lineSelection, false);
    if (const auto knob = knobAt(gesture.start); knob >= 0) {
        gesture.target = Gesture::Knob;
        gesture.point = knob;
        // A press on a selected point keeps the others selected, so that the whole group can be
        // dragged.
        if (!m_graphPoints[knob].isSelected) {
            clearSelection();
            m_graphPoints[knob].isSelected = true;
        }
        return;
    }
    if (!WsPointInRect(gesture.start, graphRect()))
        return;  // keep the selection: this may start a drag that selects points

    const double x = plane().translateXPoint(gesture.start.x());
    // Index of the first point to the right of the mouse, which is the end of the segment below
    // it. With points at 0, 0.5 and 1, x = 0.3 gives 1. A result of 0 or size() means that the
    // mouse is beside the outer points. The search relies on the points being sorted by x.
    const auto end = std::ranges::upper_bound(m_graphPoints, x, {}, &WsGraphPoint::x) - m_graphPoints.begin();
    const bool isBetweenPoints = end > 0 && end < m_graphPoints.size();
    const bool isHit = isBetweenPoints
        && (m_graphPoints[end].isCurve ? pressCurve(gesture, end)
                                       : pressSegment(gesture, end, isAlternate, wasLineSelection));
    // The target remains Nothing here, so a drag will open a selection rectangle and a click will
    // add a point.
    if (!isHit)
        clearSelection();
    else if (gesture.target == Gesture::Curve && !isAlternate)
        correctCurves(m_graphPoints, m_xRange.steps());
}

// The curve bends to the mouse immediately.
bool WsEditableGraph::pressCurve(Gesture& gesture, qsizetype end)
{
    const auto plane = this->plane();
    const QPointF mouse(plane.translateXPoint(gesture.start.x()), plane.translateYPoint(gesture.start.y()));
    const auto& from = m_graphPoints.at(end - 1);
    auto& to = m_graphPoints[end];
    // Finds the place on the curve at the mouse's input: its output, and its parameter t along the
    // curve.
    const auto place = curveIntersectionWithX(mouse.x(), from, to);
    if (std::abs(plane.translateYValue(place.y) - gesture.start.y()) >= curveReach)
        return false;
    clearSelection();
    moveControlPointBetweenP0P1(from, to, mouse.x(), mouse.y(), place.t);
    to.isSelected = true;
    gesture.target = Gesture::Curve;
    gesture.point = end;
    // The whole drag keeps this t, so bendCurve() pulls at the place that was pressed, even if the
    // mouse moves sideways.
    gesture.curvePlace = place.t;
    return true;
}

bool WsEditableGraph::pressSegment(Gesture& gesture, qsizetype end, bool isAlternate, bool wasLineSelection)
{
    if (!lineIsNearPoint(gesture.start, m_graphPoints.at(end - 1).x, m_graphPoints.at(end).x))
        return false;
    gesture.target = Gesture::Segment;
    gesture.point = end;
    // Next to a selected end, the segment is added to the selection; otherwise it replaces the selection.
    if (!m_graphPoints.at(end).isSelected || wasLineSelection || isAlternate) {
        // Marks both ends, the second one below, as one selected segment. The release clears this
        // selection again, whereas a segment added to selected points leaves them selected.
        clearSelection();
        m_graphPoints[end].isSelected = true;
        m_lineSelection = true;
    }
    m_graphPoints[end - 1].isSelected = true;
    return true;
}

// ---- Drag ----------------------------------------------------------------------------------------------------------

void WsEditableGraph::drag(QPointF place)
{
    // From now on the release will not treat this gesture as a click, so it adds no point.
    m_gesture->isDragging = true;
    // Each move is computed from the state after the press, not from the previous move. Points
    // removed on the way reappear when the mouse returns, and rounding errors do not add up.
    m_graphPoints = m_gesture->saved;
    if (m_gesture->target == Gesture::Nothing) {
        selectInRect(WsRectFromPoints(m_gesture->start, place));
    } else {
        m_gesture->target == Gesture::Curve ? bendCurve(place) : moveSelection(place);
        correctCurves(m_graphPoints, m_xRange.steps());
    }
    update();
}

void WsEditableGraph::selectInRect(const QRectF& rect)
{
    // A border of width 1 is centred on its line, so coordinates ending in .5 make it fill whole
    // pixels: 10.2 becomes 10.5.
    const QRectF sharp(
        std::ceil(rect.x()) - 0.5, std::ceil(rect.y()) - 0.5, std::ceil(rect.width()), std::ceil(rect.height()));
    m_gesture->selection = sharp;
    // Replaces the selection at each move, so points that the rectangle no longer covers are
    // deselected again.
    for (auto& point : m_graphPoints)
        point.isSelected = WsPointInRect(point.currentRect.center(), sharp);
}

void WsEditableGraph::bendCurve(QPointF place)
{
    const auto end = m_gesture->point;
    moveControlPointBetweenP0P1(m_graphPoints.at(end - 1), m_graphPoints[end], plane().translateXPoint(place.x()),
        plane().translateYPoint(place.y()), m_gesture->curvePlace);
}

// The selected points move together, and stop together at the edges. Points in their way are removed, but only as long
// as they are in the way.
void WsEditableGraph::moveSelection(QPointF place)
{
    // The pressed point, or the end of the pressed segment, determines the distance for all
    // selected points.
    const auto& held = m_gesture->saved.at(m_gesture->point);
    const QPointF target = place + m_gesture->offset;
    const double dx = clampedMove(m_graphPoints, &WsGraphPoint::x, plane().translateXPoint(target.x()) - held.x);
    const double dy = clampedMove(m_graphPoints, &WsGraphPoint::y, plane().translateYPoint(target.y()) - held.y);

    // Iterates over the saved points, since the loop removes points from m_graphPoints. The
    // selected ones must not have moved yet, as the range is measured from their old positions.
    for (const auto& moved : m_gesture->saved) {
        if (!moved.isSelected)
            continue;
        // The distance is negative for a move to the left: from 0.6 by -0.2, the range is 0.4 to
        // 0.6.
        const auto [low, high] = std::minmax({moved.x, moved.x + dx});
        const auto passed = pointsExclusiveBetweenX0AndX1(low, high, m_graphPoints, m_xRange.steps());
        m_graphPoints.removeIf([&](const auto& point) { return !point.isSelected && passed.contains(point); });
    }
    for (auto& point : m_graphPoints) {
        if (!point.isSelected)
            continue;
        point.x += dx;
        // The control point moves along, so that it keeps its position relative to the end of its
        // curve.
        point.cpx += dx;
        point.y += dy;
        point.cpy += dy;
    }
    // The searches by input and the drawing of the segments depend on this order. Points with the
    // same x keep their sequence.
    std::ranges::stable_sort(m_graphPoints, {}, &WsGraphPoint::x);
}

// ---- Release -------------------------------------------------------------------------------------------------------

void WsEditableGraph::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton || !m_gesture || !m_editable)
        return;
    // The gesture is ended before anything is reported, so that the tooltip and the receivers of
    // the signals no longer find one.
    const auto gesture = *std::exchange(m_gesture, std::nullopt);
    // This includes clicks on a segment or a curve, which add a point there. A click on a knob
    // just selects it.
    if (!gesture.isDragging && gesture.target != Gesture::Knob)
        clickWithoutDrag(gesture);
    if (std::exchange(m_lineSelection, false))
        clearSelection();
    update();
    // Compared with the state before the press rather than `saved`, because the press alone may
    // have bent a curve.
    if (m_graphPoints != gesture.before)
        graphChanged();
    // The editor is requested after the change has been reported, and only if there are values of
    // a selected point to edit.
    if (const auto values = selectedPointValues(); values && gesture.isDoubleClick)
        emit editorWanted(event->globalPosition().toPoint(), *values);
    updateToolTip();
}

// Adds a point, or moves an existing point with this input to the mouse's height.
void WsEditableGraph::clickWithoutDrag(const Gesture& gesture)
{
    clearSelection();
    // A click in the margin only clears the selection.
    if (!WsPointInRect(gesture.start, graphRect()))
        return;
    const double x = plane().translateXPoint(gesture.start.x());
    const double y = plane().translateYPoint(gesture.start.y());
    // Looked up by steps of the input range, so that one input does not get two points.
    auto index = pointAtX(x, m_graphPoints, m_xRange.steps());
    if (index < 0) {
        // Inserting before the first point that is not further left keeps the order: with points
        // at 0, 0.5 and 1, x = 0.3 is inserted at index 1.
        index = std::ranges::lower_bound(m_graphPoints, x, {}, &WsGraphPoint::x) - m_graphPoints.begin();
        m_graphPoints.insert(index, WsGraphPoint {x, y});
    }
    m_graphPoints[index].y = y;
    m_graphPoints[index].isSelected = true;
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

void WsEditableGraph::dropGesture()
{
    // Unlike cancelOperation(), this also takes back what the press has changed.
    if (m_gesture)
        m_graphPoints = std::exchange(m_gesture, std::nullopt)->before;
    update();
}

// Keeps what the press itself has changed: the selection, and the new shape of a curve.
void WsEditableGraph::cancelOperation()
{
    if (!m_gesture) {
        emit closeWanted();
        return;
    }
    m_graphPoints = std::exchange(m_gesture, std::nullopt)->saved;
    update();
    updateToolTip();
}

void WsEditableGraph::deleteSelection()
{
    // Nothing is deleted during a gesture: the next move would restore the points from `saved`,
    // and the index of the pressed point refers to that list. Without a selected point, no change
    // is reported.
    if (!m_gesture && m_graphPoints.removeIf([](const auto& point) { return point.isSelected; }) > 0)
        graphChanged();
}

// ---- Hovering ------------------------------------------------------------------------------------------------------

void WsEditableGraph::hideToolTip() { m_toolTip->hideToolTip(); }

void WsEditableGraph::updateToolTip()
{
    if (WsGraphPoint::isGraphDebugOn())
        update();  // redraws the marker for the mouse
    // The test of m_mouse must precede its uses. The range from 0 to 1 covers the whole line,
    // unlike in pressSegment(), which tests a single segment.
    if (m_gesture || !m_mouse || !WsPointInRect(*m_mouse, graphRect()) || !lineIsNearPoint(*m_mouse, 0, 1))
        return hideToolTip();
    // The tooltip shows the output of the graph at the mouse's input, even if the mouse is a
    // little above or below the line.
    const double x = plane().translateXPoint(m_mouse->x());
    m_toolTip->setInputLabelInputValueOutputLabelOutputValue(
        xAxisLabel(), inputText(m_xRange.valueOf(x)), yAxisLabel(), outputText(m_yRange.valueOf(outputAt(x))));
    m_toolTip->showToolTipAt(QCursor::pos());
}
