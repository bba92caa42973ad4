/*
 * Holds the graph being edited and keeps its caches, the view and the delegate in step with it.
 * Commands change m_graphPoints and then call graphChanged, which corrects the curves, rebuilds
 * the caches, repaints and reports the edit. Setters that load a graph skip that report, although
 * the delegate still receives the new cache through cachedGraph. View and delegate point at each
 * other, and setDelegate keeps the two pointers matched. A mouse gesture holds copies of the
 * graph, so replacing the whole graph ends it.
 */
#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"

#include <QApplication>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelToolTip.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Graphs use a clipboard of their own, so that copying a graph keeps the contents of the system's clipboard.
QByteArray& graphPasteboard()
{
    // One archive for all views, so a graph copied in one can be pasted into another.
    static QByteArray archive;
    return archive;
}

bool isSelected(const WsGraphPoint& point) { return point.isSelected; }

QString textOf(const Formatter* formatter, int value)
{
    return formatter ? formatter->stringForObjectValue(value) : QString::number(value);
}

}  // namespace

WsEditableGraphDelegate::~WsEditableGraphDelegate()
{
    // Clears the pointers on both sides, so the view cannot call a delegate that no longer exists.
    if (m_graphView)
        m_graphView->setDelegate(nullptr);
}

// Fractions are truncated, as everywhere in the program. But a coordinate that was computed from an integer must yield
// the same integer, despite rounding errors.
int WsEditableGraph::Range::valueOf(double coordinate) const
{
    // In the range -127 to 127, the coordinate of 5 may come back as 4.9999999; it is within the
    // tolerance of 5 and yields 5. A value of 4.7 is not near an integer and becomes 4, and -4.7
    // becomes -4.
    constexpr double tolerance = 1e-4;
    const double value = min + coordinate * steps();
    const double nearest = std::round(value);
    return int(std::abs(value - nearest) < tolerance ? nearest : value);
}

double WsEditableGraph::Range::coordinateOf(int value) const
{
    // Values outside the range land on its edge: 200 in 0 to 127 gives 1. The division relies on a
    // range having at least one step, which setXminXmaxYminYmax ensures.
    return std::clamp((double(value) - min) / steps(), 0.0, 1.0);
}

WsEditableGraph::WsEditableGraph(QWidget* parent) : QWidget(parent), m_toolTip(new WsGraphPanelToolTip(this))
{
    setAccessibleName(tr("Transform Graph"));
    setFocusPolicy(Qt::StrongFocus);
    // Delivers mouse moves without a pressed button, too.
    setMouseTracking(true);
}

WsEditableGraph::~WsEditableGraph() { setDelegate(nullptr); }

void WsEditableGraph::setDelegate(WsEditableGraphDelegate* delegate)
{
    if (delegate != m_delegate)
        m_gesture.reset();  // a drag must not continue in another channel's graph
    if (m_delegate)
        m_delegate->m_graphView = nullptr;
    m_delegate = delegate;
    if (!m_delegate)
        return;
    // A delegate serves one view at a time, so a view that still has it loses it. If the same
    // delegate is set again, its pointer was cleared above and nothing happens here.
    if (m_delegate->m_graphView)
        m_delegate->m_graphView->m_delegate = nullptr;
    m_delegate->m_graphView = this;
}

void WsEditableGraph::setDocument(WsDocument* document)
{
    m_documentObservation = {};
    if (document)
        m_documentObservation = NotificationCenter::defaultCenter().addObserver(
            WsDocument::didResignMainNotification, document, [this](const auto&) { documentClosing(); });
}

// The delegate is detached first. Otherwise resetGraph would report the cleared graph to it as an
// edit by the user.
void WsEditableGraph::documentClosing()
{
    setDelegate(nullptr);
    setXFormatter(nullptr);
    setYFormatter(nullptr);
    resetGraph();
    emit closeWanted();
}

// ---- The graph -----------------------------------------------------------------------------------------------------

TransformGraph WsEditableGraph::defaultGraph() const
{
    // Falls back twice: without a delegate, and when the delegate returns an empty graph.
    const auto graph = m_delegate ? m_delegate->defaultGraph() : TransformGraph();
    return graph.isEmpty() ? defaultTransformGraph() : graph;
}

// Setting an equal graph has no effect. So a delegate may return the graph it was notified of while the user still
// edits.
void WsEditableGraph::setGraphPoints(const TransformGraph& points)
{
    const auto graph = points.isEmpty() ? defaultGraph() : points;
    if (graph == m_graphPoints)
        return;
    replaceGraph(graph);
    // Loading a different graph makes the view editable, so call setEditable(false) after this,
    // not before.
    m_editable = true;
    m_statusInput = -1;
}

void WsEditableGraph::replaceGraph(const TransformGraph& points)
{
    m_gesture.reset();
    m_graphPoints = points;
    cacheGraph();
    update();
    updateToolTip();
}

void WsEditableGraph::setGraphXminXmaxYminYmax(const TransformGraph& points, int xmin, int xmax, int ymin, int ymax)
{
    m_backgroundGraphs.clear();
    m_xAxisLabel.clear();
    m_yAxisLabel.clear();
    m_statusInput = -1;
    // A different graph is first cached with the old ranges and then again by the next call with
    // the new ones, so a delegate can get cachedGraph twice; the second has the right ranges.
    setGraphPoints(points);
    setXminXmaxYminYmax(xmin, xmax, ymin, ymax);
    // Labels and formatters are cleared by this method, so callers set theirs afterwards.
    setXFormatter(nullptr);
    setYFormatter(nullptr);
    emit labelsChanged();
}

void WsEditableGraph::setXminXmaxYminYmax(int xmin, int xmax, int ymin, int ymax)
{
    // Equal limits are widened: 60 to 60 becomes 60 to 61. This keeps steps() above zero for the
    // divisions elsewhere.
    m_xRange = {xmin, std::max(xmax, xmin + 1)};
    m_yRange = {ymin, std::max(ymax, ymin + 1)};
    // Corrected in a copy, to see whether the new steps change any curve. If they do not, a drag
    // in progress goes on.
    auto corrected = m_graphPoints;
    correctCurves(corrected, m_xRange.steps());
    if (corrected != m_graphPoints)
        m_gesture.reset();
    m_graphPoints = corrected;
    cacheGraph();
    m_editable = true;
    update();
    emit rangesChanged();
}

void WsEditableGraph::setEditable(bool editable)
{
    m_editable = editable;
    emit editableWasSet();
    update();
}

void WsEditableGraph::cacheGraph()
{
    // Use exact outputs: with as many levels as inputs, the middle of a range such as -127 to 127 could not be reached.
    constexpr uint32_t exact = 1;
    constexpr int linePlaces = 256;
    const int steps = m_xRange.steps();
    // Rounds up, so the line cache has at least 257 outputs and includes every input of the range.
    // 127 steps get 3 places each, which makes 382 outputs with both ends; 1000 steps get one
    // place each.
    const int placesInStep = std::max(1, (linePlaces + steps - 1) / steps);
    m_graphCache = convertGraph(m_graphPoints, uint32_t(steps) + 1, exact);
    m_lineCache = convertGraph(m_graphPoints, uint32_t(steps * placesInStep) + 1, exact);
    if (m_delegate)
        m_delegate->cachedGraph(m_graphCache);
}

// The order matters: the caches need corrected curves, and the delegate must find them up to date.
// It receives a copy of the points, because it may replace the graph during the call; the tooltip
// comes last and so shows whatever graph is then set.
void WsEditableGraph::graphChanged()
{
    correctCurves(m_graphPoints, m_xRange.steps());
    cacheGraph();
    update();
    if (m_delegate)
        m_delegate->editableGraphDidChange(graphPoints());
    updateToolTip();
}

// ---- Labels, formatters and background -----------------------------------------------------------------------------

void WsEditableGraph::setXFormatter(std::shared_ptr<const Formatter> formatter)
{
    m_xFormatter = std::move(formatter);
    update();
    emit formattersChanged();
}

void WsEditableGraph::setYFormatter(std::shared_ptr<const Formatter> formatter)
{
    m_yFormatter = std::move(formatter);
    update();
    emit formattersChanged();
}

QString WsEditableGraph::inputText(int value) const { return textOf(m_xFormatter.get(), value); }
QString WsEditableGraph::outputText(int value) const { return textOf(m_yFormatter.get(), value); }

void WsEditableGraph::setXAxisLabel(const QString& label)
{
    m_xAxisLabel = label;
    update();
    updateToolTip();
    emit labelsChanged();
}

void WsEditableGraph::setYAxisLabel(const QString& label)
{
    m_yAxisLabel = label;
    update();
    updateToolTip();
    emit labelsChanged();
}

void WsEditableGraph::setHideXLabels(bool hides)
{
    m_hideXLabels = hides;
    update();
}

void WsEditableGraph::setHideYLabels(bool hides)
{
    m_hideYLabels = hides;
    update();
}

void WsEditableGraph::setBackgroundGraphs(const QList<TransformGraph>& graphs)
{
    m_backgroundGraphs = graphs;
    update();
}

void WsEditableGraph::setStatusInput(int input)
{
    m_statusInput = input >= xmin() && input <= xmax() ? input : -1;
    update();
}

Picture WsEditableGraph::getImageForPointsWithSizeDark(const TransformGraph& points, const QSize& size, bool dark)
{
    return graphThumbnail(points.isEmpty() ? defaultTransformGraph() : points, size, dark);
}

// ---- The selected point --------------------------------------------------------------------------------------------

std::optional<QPoint> WsEditableGraph::selectedPointValues() const
{
    // The count also guarantees that the search below finds a point to dereference.
    if (std::ranges::count_if(m_graphPoints, isSelected) != 1)
        return {};
    const auto& point = *std::ranges::find_if(m_graphPoints, isSelected);
    return QPoint(m_xRange.valueOf(point.x), m_yRange.valueOf(point.y));
}

void WsEditableGraph::setSelectedPointXY(int x, int y)
{
    if (!selectedPointValues() || !m_editable)
        return;
    auto point = *std::ranges::find_if(m_graphPoints, isSelected);
    // Taken out first, so that the search for another point at the new input cannot find this one.
    m_graphPoints.removeIf(isSelected);
    point.x = m_xRange.coordinateOf(x);
    point.y = m_yRange.coordinateOf(y);
    if (const auto other = pointAtX(point.x, m_graphPoints, m_xRange.steps()); other >= 0)
        m_graphPoints.remove(other);
    // Keeps the points sorted by x, wherever the point has moved to.
    m_graphPoints.insert(std::ranges::upper_bound(m_graphPoints, point.x, {}, &WsGraphPoint::x), point);
    graphChanged();
}

// Changes only the flags; repainting is left to the caller.
void WsEditableGraph::clearSelection()
{
    for (auto& point : m_graphPoints)
        point.isSelected = false;
}

// ---- Commands ------------------------------------------------------------------------------------------------------

void WsEditableGraph::makeCurve(QObject*)
{
    // A segment is stored in its end point, so the loop starts with the second one.
    for (qsizetype i = 1; i < m_graphPoints.size(); ++i) {
        const auto& from = m_graphPoints.at(i - 1);
        auto& point = m_graphPoints[i];
        // A selected segment has both ends selected. If points 2 and 3 are selected this way, the
        // segment from 1 to 2 is skipped, since 1 is not selected, and only the one from 2 to 3
        // becomes a curve.
        if (!point.isSelected || point.isCurve || (m_lineSelection && !from.isSelected))
            continue;
        point.isCurve = true;
        // The control point starts halfway, at 0.4 between 0.2 and 0.6, so the new curve still
        // looks straight until it is bent.
        point.cpx = (from.x + point.x) / 2;
        point.cpy = (from.y + point.y) / 2;
    }
    graphChanged();
}

void WsEditableGraph::straightenCurve(QObject*)
{
    // The last selected point is the end of a selected segment, and only that one is straightened.
    // With selected points instead, the loop below straightens the segment before each of them.
    const auto last = std::find_if(m_graphPoints.rbegin(), m_graphPoints.rend(), isSelected);
    if (last == m_graphPoints.rend())
        return;
    last->isCurve = false;
    if (!m_lineSelection) {
        for (auto& point : m_graphPoints)
            point.isCurve = point.isCurve && !point.isSelected;
    }
    graphChanged();
}

void WsEditableGraph::resetGraph(QObject*)
{
    replaceGraph(defaultGraph());
    // A delegate that returns true has dealt with the reset itself; otherwise it is reported like
    // any other edit.
    if (!m_delegate || !m_delegate->editableGraphWasReset())
        graphChanged();
}

void WsEditableGraph::xInvertGraph(QObject*)
{
    // A drag works from the graph saved at the press, so continuing it would bring back the points
    // as they were before mirroring.
    m_gesture.reset();
    m_graphPoints = xInvert(m_graphPoints);
    graphChanged();
}

void WsEditableGraph::yInvertGraph(QObject*)
{
    m_gesture.reset();
    m_graphPoints = yInvert(m_graphPoints);
    graphChanged();
}

void WsEditableGraph::buttonInvert(QObject* sender)
{
    if (QApplication::keyboardModifiers() & (Qt::AltModifier | Qt::ShiftModifier))
        yInvertGraph(sender);
    else
        xInvertGraph(sender);
}

void WsEditableGraph::toggleHoverInfo(QObject*)
{
    auto& settings = UserSettings::standard();
    // Changes the stored user setting rather than a state of this view, but repaints only this
    // view.
    settings.setValue(!settings.boolForKey("Show Hover Info"), "Show Hover Info");
    update();
}

// Takes the whole graph, whatever is selected.
void WsEditableGraph::copy(QObject*) { graphPasteboard() = archivedGraph(m_graphPoints); }

void WsEditableGraph::paste(QObject*)
{
    if (graphPasteboard().isEmpty() || !m_editable)
        return;
    // An archive that yields an empty graph gives the default one. This call does not report an
    // edit, so graphChanged follows.
    setGraphPoints(unarchivedGraph(graphPasteboard()));
    graphChanged();
}

bool WsEditableGraph::validate(const QString& command, QAction& /*item*/)
{
    // Copying is also allowed in a graph that cannot be edited; every other command needs an
    // editable one.
    if (command == "copy")
        return !m_graphPoints.isEmpty();
    return m_editable && (command != "paste" || !graphPasteboard().isEmpty());
}
