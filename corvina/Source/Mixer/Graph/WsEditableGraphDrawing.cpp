// Drawing of the graph. The painter is flipped so that y grows upwards; texts are flipped back individually.
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"
#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"

namespace {

// Space for the inputs below the graph. graphRect() reserves it only while the x labels are shown.
constexpr double xLabelHeight = 20;
// graphRect() reserves extra space on the left only for output texts wider than this.
constexpr double yLabelWidth = 20;
// This strip above the graph stays reserved even if the labels are hidden. drawMouseLocation()
// writes into it.
constexpr double topMargin = 36;
constexpr double knobReach = 12;  // how far from its centre a point can be grabbed
constexpr double lineReach = 10;

const QColor& labelColor() { return WsThemeColor::graphPointLabelColor(); }
QFont rangeFont() { return theme::font(10); }
QFont axisFont() { return theme::font(9); }
QFont pointFont() { return theme::font(8, true); }

QSizeF sizeOf(const QString& text, const QFont& font)
{
    const QFontMetricsF metrics(font);
    return {metrics.horizontalAdvance(text), metrics.height()};
}

// `origin` is the lower left corner.
void drawText(QPainter& painter, QPointF origin, const QString& text, const QFont& font)
{
    // The painter is already flipped, so the text would appear upside down. Moving up by the
    // descent puts the baseline where the lowest parts of the letters end at `origin`; the second
    // flip then applies to this text alone, because the state is restored afterwards.
    painter.save();
    painter.translate(origin.x(), origin.y() + QFontMetricsF(font).descent());
    painter.scale(1, -1);
    painter.setFont(font);
    painter.setPen(labelColor());
    painter.drawText(QPointF(), text);
    painter.restore();
}

// The end point of a segment says whether it is a curve and holds its control point. The path is
// built from widget positions, so placePoints() must have run for this graph. `rise` shifts it
// upwards, or downwards if negative.
QPainterPath segment(const WsGraphPoint& from, const WsGraphPoint& to, double rise)
{
    const QPointF up(0, rise);
    QPainterPath path(from.currentPoint + up);
    if (to.isCurve)
        path.quadTo(to.currentControlPoint + up, to.currentPoint + up);
    else
        path.lineTo(to.currentPoint + up);
    return path;
}

// Derives the widget positions from the coordinates of the points, which run from 0 to 1. The
// results are stored in the points and become stale when a point is moved or the plane changes, so
// this must run again before they are drawn or hit-tested.
void placePoints(TransformGraph& graph, const GraphPlane& plane)
{
    for (auto& point : graph) {
        point.currentPoint = plane.translateValue(point.x, point.y);
        point.currentControlPoint = plane.translateValue(point.cpx, point.cpy);
        point.currentRect = QRectF(point.currentPoint, QSizeF()).adjusted(-knobReach, -knobReach, knobReach, knobReach);
    }
}

}  // namespace

// ---- Positions -----------------------------------------------------------------------------------------------------

QRectF WsEditableGraph::graphRect() const
{
    // The result is in flipped coordinates: y() is the lower edge and bottom() the upper one. For
    // example, in a view of 400 x 300 with both labels shown and a widest text of 32, left is 32 -
    // 20 + 5 = 17 and bottom is 20. That gives 383 x 244 at (17, 20), and after the inset of 2 on
    // each side 379 x 240 at (19, 22).
    double left = 0;
    double bottom = 0;
    if (!m_hideXLabels)
        bottom = xLabelHeight;
    if (!m_hideYLabels) {
        const double widest = std::max({sizeOf(outputText(ymax()), pointFont()).width(),
            sizeOf(outputText(ymin()), pointFont()).width(), sizeOf(yAxisLabel(), axisFont()).width()});
        if (widest > yLabelWidth)
            left = widest - yLabelWidth + 5;
    }
    return QRectF(left, bottom, width() - left, height() - bottom - topMargin).adjusted(2, 2, -2, -2);
}

void WsEditableGraph::layoutPoints() { placePoints(m_graphPoints, plane()); }

// Of overlapping handles, the rightmost one.
qsizetype WsEditableGraph::knobAt(QPointF place) const
{
    // The points are sorted by x, so the search from the back finds the rightmost handle first. It
    // reads the rectangles of the last layoutPoints(), and `place` must be flipped like them.
    // Without a hit, the result is -1.
    for (qsizetype i = m_graphPoints.size() - 1; i >= 0; --i)
        if (WsPointInRect(place, m_graphPoints[i].currentRect))
            return i;
    return -1;
}

double WsEditableGraph::outputAt(double x) const
{
    // Without this test, size() - 1 would wrap around to a huge index.
    if (m_graphCache.empty())
        return 0;
    const auto last = m_graphCache.size() - 1;
    // Negative inputs are raised to 0 before the conversion, as a negative double must not be
    // converted to an unsigned type. The index is rounded down and limited to the last entry: with
    // 128 entries, 0.5 gives 63.5 and so entry 63, while 1 gives entry 127.
    return m_graphCache[std::min(size_t(std::max(x, 0.0) * double(last)), last)];
}

bool WsEditableGraph::lineIsNearPoint(QPointF place, double x0, double x1) const
{
    // Test lines between sampled positions: on a steep curve, two of them can be farther apart than the mouse reaches.
    const auto plane = this->plane();
    // Sample i belongs to the input i / steps. With 101 samples, the range from 0.25 to 0.5 tests
    // the pieces from sample 25 to sample 50. With fewer than two samples there is no piece, so
    // the loop does not run and the result is false.
    const double steps = double(m_lineCache.size()) - 1;
    const auto first = size_t(std::max(0.0, std::ceil(x0 * steps)));
    for (size_t i = first; i + 1 < m_lineCache.size() && double(i) < x1 * steps; ++i) {
        const double left = plane.translateXValue(double(i) / steps);
        const double right = plane.translateXValue(double(i + 1) / steps);
        // The braces select the overload of std::minmax that returns values. The one with two
        // arguments would return references to temporaries that are gone after this statement.
        const auto [low, high] =
            std::minmax({plane.translateYValue(m_lineCache[i]), plane.translateYValue(m_lineCache[i + 1])});
        // A piece counts as hit if the mouse is in its bounding box, enlarged by lineReach on all
        // sides.
        if (right >= place.x() - lineReach && left <= place.x() + lineReach && high >= place.y() - lineReach
            && low <= place.y() + lineReach)
            return true;
    }
    return false;
}

void WsEditableGraph::resizeEvent(QResizeEvent*) { cacheGraph(); }

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsEditableGraph::paintEvent(QPaintEvent*)
{
    // deleteSelection() can leave a graph without points. It is set anew here, before the methods
    // below need its points.
    if (m_graphPoints.isEmpty())
        setGraphPoints({});
    // The drawing methods read the stored widget positions, which an edit or a new size may have
    // made stale.
    layoutPoints();

    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    // Moves the origin to the lower left corner and lets y grow upwards. The mouse handlers
    // convert with height() - y for the same reason, so that drawing and hit tests share one
    // coordinate system.
    painter.translate(0, height());
    painter.scale(1, -1);
    // The order of the calls from here on is the stacking order: what is drawn later covers what
    // was drawn before.
    plane().drawBackground(painter);
    drawRangeLabels(painter);
    // Each graph is copied, because placePoints() writes into the points and the stored background
    // graphs should stay as they are.
    for (auto graph : m_backgroundGraphs) {
        placePoints(graph, plane());
        drawGraph(painter, graph, true);
    }
    drawGraph(painter, m_graphPoints, false);
    drawKnobs(painter);
    drawGrid(painter);
    drawSelection(painter);
    drawPointLabels(painter);
    if (WsGraphPoint::isGraphDebugOn() && m_mouse)
        drawMouseLocation(painter);
    drawAxisLabels(painter);
    drawFrame(painter);
}

void WsEditableGraph::drawRangeLabels(QPainter& painter) const
{
    // As y() is the lower edge, the inputs are placed below it by their own height. The highest
    // output is lowered by its height from bottom(), so that its top is level with the upper edge
    // of the graph.
    const auto r = graphRect();
    if (!m_hideXLabels) {
        const auto text = inputText(xmax());
        const auto size = sizeOf(text, rangeFont());
        drawText(painter, {r.x(), r.y() - size.height()}, inputText(xmin()), rangeFont());
        drawText(painter, {r.right() - size.width(), r.y() - size.height()}, text, rangeFont());
    }
    if (!m_hideYLabels) {
        const auto low = sizeOf(outputText(ymin()), rangeFont());
        const auto high = sizeOf(outputText(ymax()), rangeFont());
        drawText(painter, {r.x() - low.width() - 2, r.y()}, outputText(ymin()), rangeFont());
        drawText(painter, {r.x() - high.width() - 2, r.bottom() - high.height()}, outputText(ymax()), rangeFont());
    }
}

void WsEditableGraph::drawGraph(QPainter& painter, const TransformGraph& graph, bool isBackground) const
{
    // The area is filled first, or it would cover the lines.
    painter.fillPath(plane().areaBelow(graph),
        isBackground ? WsThemeColor::graphBackgroundGraphFillColor() : WsThemeColor::graphFillColor());
    drawSegments(painter, graph, isBackground);
}

// Curves are dashed. A selected segment stands out; any other has a light line below it.
void WsEditableGraph::drawSegments(QPainter& painter, const TransformGraph& graph, bool isBackground) const
{
    // Starts at 1, since a segment is described by its end point. A graph with a single point gets
    // no line.
    for (qsizetype i = 1; i < graph.size(); ++i) {
        const auto& from = graph[i - 1];
        const auto& to = graph[i];
        const auto draw = [&](const QColor& color, double rise) {
            QPen pen(color, 1);
            if (to.isCurve)
                pen.setDashPattern({6, 6});
            // Qt's default cap would lengthen each dash at both ends and so narrow the gaps.
            pen.setCapStyle(Qt::FlatCap);
            painter.strokePath(segment(from, to, rise), pen);
        };
        if (isBackground) {
            draw(WsThemeColor::graphBackgroundGraphLineColor(), 0);
        } else if (m_lineSelection && from.isSelected && to.isSelected) {
            // Two neighbours can also both be selected as points, for example with the selection
            // rectangle. m_lineSelection tells this apart from a selected segment.
            draw(WsThemeColor::graphLineSelectedColor(), 0);
        } else {
            draw(WsThemeColor::graphLineColor(), 0);
            draw(WsThemeColor::graphLineHighlightColor(), -1);
        }
    }
}

void WsEditableGraph::drawKnobs(QPainter& painter) const
{
    for (const auto& point : m_graphPoints) {
        painter.setPen(QPen(WsThemeColor::graphKnobBorderColor(), 1));
        painter.setBrush(point.isSelected ? WsThemeColor::graphKnobSelectedColor() : WsThemeColor::graphKnobColor());
        // The visible knob is much smaller than the area where it can be grabbed.
        painter.drawEllipse(point.currentPoint, 2, 2);
    }
    // Converts the input into an index of the cache, which starts at xmin(). If xmin() is 20,
    // input 64 is entry 44, and with 80 steps it is drawn at 44 / 80 = 0.55 of the width. Inputs
    // of 0 or less, or outside the cache, get no marker.
    const int place = m_statusInput - xmin();
    if (m_statusInput <= 0 || place < 0 || size_t(place) >= m_graphCache.size())
        return;
    const auto marked = plane().translateValue(double(place) / m_xRange.steps(), m_graphCache[size_t(place)]);
    painter.setPen(Qt::NoPen);
    painter.setBrush(labelColor());
    // Whole coordinates keep the small dot even. A position of 100.7 gives a box from 98 to 103.
    painter.drawEllipse(QRectF(std::floor(marked.x()) - 2, std::floor(marked.y()) - 2, 5, 5));
}

void WsEditableGraph::drawGrid(QPainter& painter) const
{
    const auto r = graphRect();
    // The lines are filled rectangles at whole coordinates, so antialiasing does not spread them
    // over two pixels.
    for (const double part : {0.25, 0.5, 0.75}) {
        painter.fillRect(
            QRectF(std::floor(r.x() + r.width() * part), r.y(), 1, r.height()), WsThemeColor::graphGridColor());
        painter.fillRect(
            QRectF(r.x(), std::floor(r.y() + r.height() * part), r.width(), 1), WsThemeColor::graphGridColor());
    }
}

void WsEditableGraph::drawSelection(QPainter& painter) const
{
    // The rectangle exists only while points are being selected by a drag. selectInRect() has
    // already aligned it for a sharp border.
    if (!m_gesture || !m_gesture->selection)
        return;
    painter.setPen(QPen(WsThemeColor::graphSelectionAreaBorderColor(), 1));
    painter.setBrush(WsThemeColor::graphSelectionAreaFillColor());
    painter.drawRect(*m_gesture->selection);
}

// The numbers of each point are placed at a corner where they cover neither a point nor other numbers; if there is
// none, they are omitted.
void WsEditableGraph::drawPointLabels(QPainter& painter) const
{
    const auto r = graphRect();
    // Labels placed so far. Points further left come first and take their space; later ones have
    // to make do with what is left.
    std::vector<QRectF> placed;
    const auto isFree = [&](const QRectF& label) {
        const auto hidesPoint = [&](const auto& point) { return WsPointInRect(point.currentPoint, label); };
        const auto meets = [&](const QRectF& other) { return other.intersects(label); };
        return WsRectContainsRect(label, r) && std::ranges::none_of(m_graphPoints, hidesPoint)
            && std::ranges::none_of(placed, meets);
    };
    for (qsizetype i = 0; i < m_graphPoints.size(); ++i) {
        const auto& point = m_graphPoints[i];
        const auto text =
            QStringLiteral("(%1, %2)").arg(inputText(m_xRange.valueOf(point.x)), outputText(m_yRange.valueOf(point.y)));
        const auto size = sizeOf(text, pointFont());
        // The candidates are lower left corners. For a point at (100, 50) and a text of 40 x 12,
        // left is 57, right is 103, above is 53 and below is 37, so the text keeps clear of its
        // own point.
        const double left = point.currentPoint.x() - 3 - size.width();
        const double right = point.currentPoint.x() + 3;
        const double above = point.currentPoint.y() + 3;
        const double below = point.currentPoint.y() - size.height() - 1;
        // Place the text away from the line that starts here.
        const bool isFalling = i + 1 < m_graphPoints.size() && m_graphPoints[i + 1].y < point.y;
        // In order of preference. The corner that the following line runs through is missing:
        // lower right for a falling line, upper right for a rising one. Both arrays need the same
        // length; otherwise the conditional below would yield a pointer, which the loop cannot
        // iterate over.
        const QPointF falling[] {{right, above}, {left, below}, {left, above}};
        const QPointF rising[] {{left, above}, {right, below}, {left, below}};
        for (const auto& origin : isFalling ? falling : rising) {
            const QRectF label(origin, size);
            if (!isFree(label))
                continue;
            placed.push_back(label);
            drawText(painter, origin, text, pointFont());
            break;
        }
    }
}

void WsEditableGraph::drawMouseLocation(QPainter& painter) const
{
    // The numbers are those of the mouse position itself, not of the graph at this input, unlike
    // in the tooltip. The caller must have checked that m_mouse is set.
    const auto r = graphRect();
    const auto text = QStringLiteral("X:%1  Y:%2")
                          .arg(inputText(m_xRange.valueOf(plane().translateXPoint(m_mouse->x()))),
                              outputText(m_yRange.valueOf(plane().translateYPoint(m_mouse->y()))));
    drawText(painter, {r.right() - sizeOf(text, axisFont()).width(), r.bottom() + 1}, text, axisFont());
}

void WsEditableGraph::drawAxisLabels(QPainter& painter) const
{
    // Centred in the whole view, not in the graph, whose left edge moves with the width of the
    // outputs.
    if (!m_hideXLabels)
        drawText(painter, {(width() - sizeOf(xAxisLabel(), axisFont()).width()) / 2, 1}, xAxisLabel(), axisFont());
    if (!m_hideYLabels)
        drawText(painter, {1, (height() - sizeOf(yAxisLabel(), axisFont()).width()) / 2}, yAxisLabel(), axisFont());
}

// Draws a frame that makes the view look slightly recessed.
void WsEditableGraph::drawFrame(QPainter& painter) const
{
    const auto grey = [](int level) { return QColor(level, level, level); };
    const QRectF b(rect());
    // The frames come first, and the single edges below then overwrite their upper and lower
    // sides. Because of the flip, height() - 1 is the top row and 0 the bottom row.
    frameRect(painter, b.adjusted(1, 1, -1, -1), grey(142));
    frameRect(painter, b, grey(184));
    painter.fillRect(QRectF(0, b.height() - 1, b.width(), 1), grey(147));
    painter.fillRect(QRectF(0, 0, b.width(), 1), grey(211));
    painter.fillRect(QRectF(1, b.height() - 2, b.width() - 2, 1), grey(36));
    painter.fillRect(QRectF(1, 1, b.width() - 2, 1), grey(142));
}
