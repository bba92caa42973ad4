/*
 * Evaluates, inverts, edits and archives graphs made of straight and quadratic segments. A segment
 * is described by two neighbouring points, and the later one holds its control point, so functions
 * walk the list in pairs and rely on the order of x. Finding a value on a curve means searching
 * for the parameter t that belongs to x; evaluation and correction of curves share this search.
 * The editing functions compare x by whole steps, not by exact value.
 */
#include "corvina/Source/Mixer/Models/TransformGraph.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

constexpr WsGraphPoint upperRight() { return { 1, 1 }; }

// One coordinate of a quadratic curve.
double curveValue(double from, double control, double to, float t)
{
    const double u = 1.0 - t;
    const float tt = t * t;
    return from * u * u + control * 2 * t * u + to * tt;
}

// Rounds down to one of `levels` evenly spaced levels; each covers an equal part of the range.
double toLevel(double value, uint32_t levels, uint32_t inputCount)
{
    const auto output = float(value);
    if (levels < 2)
        return output;
    // Subtracting 1 / inputCount keeps the value 1 from reaching a level too many. With 4 levels
    // and 4 inputs the factor is 3.75: the inputs 0, 1/3, 2/3 and 1 become 0, 1.25, 2.5 and 3.75,
    // so levels 0 to 3, and dividing by 3 gives the inputs back.
    const auto scaled = float(output * (levels - 1.0 / inputCount));
    return float(std::floor(scaled) / (levels - 1.0));
}

// Keeps the curve from p0 to p1 inside the graph. Moves its lowest or highest point back to the edge. As this shifts
// the extremum slightly, several passes are needed.
void correctCurve(const WsGraphPoint& p0, WsGraphPoint& p1, double step)
{
    constexpr int passes = 10;
    for (int pass = 0; pass < passes; ++pass) {
        // The control point must stay between the ends in x. Otherwise x could run backwards along
        // the curve, and the search for t would no longer have a single answer.
        if (p1.cpx >= p1.x)
            p1.cpx = p1.x - step;
        if (p1.cpx <= p0.x)
            p1.cpx = p0.x + step;
        // A vertical segment has no width to sample.
        if (p0.x >= p1.x)
            return;

        double lowest = 0;
        double highest = 1;
        double t = 0;   // of the point farthest outside
        // Samples the curve once per step. If both ends are inside the graph, a quadratic curve
        // can leave it only at the top or only at the bottom, so one t is enough.
        for (double x = p0.x; x < p1.x; x += step) {
            const auto place = curveIntersectionWithX(x, p0, p1);
            if (place.y < lowest) {
                lowest = place.y;
                t = place.t;
            } else if (place.y > highest) {
                highest = place.y;
                t = place.t;
            }
        }
        if (lowest >= 0 && highest <= 1)
            return;
        const double edge = lowest < 0 ? 0 : 1;
        // Solves the curve equation for the control point so that the curve meets the edge at t.
        // With both ends at 0, t = 0.5 and the edge 1, this gives 1 / 0.5 = 2: the control point
        // is far outside, but the curve just touches 1.
        p1.cpy = (edge - (1 - t) * (1 - t) * p0.y - t * t * p1.y) / (2 * t * (1 - t));
    }
}

// Fractions are truncated. But a coordinate that was computed from a step must yield the same step, despite rounding
// errors.
int stepOf(double x, int xmax)
{
    constexpr double tolerance = 1e-4;
    // With xmax 127, x = 0.5 gives 63.5 and so step 63, while 64/127 gives step 64 even if the
    // product comes out slightly below 64.
    return int(x * xmax + tolerance);
}

template <typename Condition>
TransformGraph pointsWhose(const TransformGraph& graph, int xmax, Condition isWanted)
{
    TransformGraph points;
    std::ranges::copy_if(graph, std::back_inserter(points),
        [&](const WsGraphPoint& point) { return isWanted(stepOf(point.x, xmax)); });
    return points;
}

}  // namespace

TransformGraph defaultTransformGraph() { return { { 0, 0 }, upperRight() }; }

bool graphContainsCurve(const TransformGraph& graph) { return std::ranges::any_of(graph, &WsGraphPoint::isCurve); }

// Goes through inputs and points side by side in one pass; `from` and `to` enclose the current
// input, and `next` is the point after `to`. This works only if the points are sorted by x.
std::vector<double> convertGraph(const TransformGraph& graph, uint32_t inputCount, uint32_t outputCount)
{
    std::vector<double> outputs;
    if (graph.isEmpty())
        return outputs;
    outputs.reserve(inputCount);

    auto from = graph.first();
    auto to = graph.size() > 1 ? graph[1] : upperRight();
    qsizetype next = 2;
    for (uint32_t i = 0; i < inputCount; ++i) {
        // A single input has no spacing to divide by, and stands at 0.
        const double x = inputCount > 1 ? i / (inputCount - 1.0) : 0;
        if (x > from.x && x < to.x) {
            const double slope = (to.y - from.y) / (to.x - from.x);
            outputs.push_back(to.isCurve ? curveIntersectionWithX(x, from, to).y
                                         : toLevel(from.y + slope * (x - from.x), outputCount, inputCount));
            continue;
        }
        if (x >= to.x) {
            from = to;
            // Skips all points that the input has passed, as several can lie between two inputs.
            // Of points with the same x the last one counts. After the last point, `from` and `to`
            // are equal and the output stays flat.
            while (next < graph.size()) {
                to = graph[next++];
                if (to.x > x)
                    break;
                from = to;
            }
        }
        // Reached before the first point, after the last one, and by the first input at or after a
        // point. That input gets the exact y of the point: with a point at 0.3 and inputs every
        // 0.25, the input 0.5 yields the y stored at 0.3.
        outputs.push_back(from.y);
    }
    return outputs;
}

std::vector<double> convertGraph(const TransformGraph& graph, uint32_t count)
{
    return convertGraph(graph, count, count);
}

float inverseValueForValue(float value, const TransformGraph& graph)
{
    auto from = graph.isEmpty() ? WsGraphPoint() : graph.first();
    float best = std::numeric_limits<float>::max();
    float result = value;
    // Runs at least once, so that a graph of a single point is treated as a line to the upper
    // right.
    for (qsizetype i = 1; i == 1 || i < graph.size(); ++i) {
        const auto to = i < graph.size() ? graph[i] : upperRight();
        const bool isPassed = value >= std::min(from.y, to.y) && value <= std::max(from.y, to.y);
        // A segment that ends at x = 1 is tried even if it does not reach the value, so the result
        // can lie outside 0 to 1. If no segment gives a finite input, the value itself is
        // returned.
        if (isPassed || to.x == 1) {
            // Horizontal and vertical segments give no finite input; the comparison below skips them.
            const double slope = (to.y - from.y) / (to.x - from.x);
            // On the line from (0, 0.5) to (1, 1) the slope is 0.5 and the output at zero 0.5, so
            // the value 0.75 comes from the input 0.25 / 0.5 = 0.5.
            const auto atZero = float(from.y - from.x * slope);
            const auto input = float((value - atZero) / slope);
            const float distance = std::abs(value - input);
            if (distance < best) {
                best = distance;
                result = input;
            }
        }
        from = to;
    }
    return result;
}

TransformGraph xInvert(const TransformGraph& graph)
{
    TransformGraph inverted(graph.rbegin(), graph.rend());
    // A curve is stored in the end point of its segment, which is the other point now.
    WsGraphPoint previous;
    for (auto& point : inverted) {
        // Kept because the point is overwritten below, while its successor still needs the
        // unmirrored curve. If the curve ended at (1, 1) with the control point (0.2, 0.9), it is
        // now stored in the point that moves from x = 0 to x = 1, with (0.8, 0.9).
        const auto original = point;
        point.isCurve = previous.isCurve;
        if (point.isCurve) {
            point.cpx = 1.0 - float(previous.cpx);
            point.cpy = float(previous.cpy);
        }
        point.x = 1 - point.x;
        previous = original;
    }
    return inverted;
}

// The order of the points does not change, so curves stay in their end points. Mirroring the
// control point mirrors the whole curve.
TransformGraph yInvert(const TransformGraph& graph)
{
    auto inverted = graph;
    for (auto& point : inverted) {
        point.y = 1 - point.y;
        if (point.isCurve)
            point.cpy = 1 - point.cpy;
    }
    return inverted;
}

CurvePlace curveIntersectionWithX(double x, const WsGraphPoint& p0, const WsGraphPoint& p1)
{
    if (x > p1.x || x < p0.x) {
        logText("trying to find point on curve that is past an endpoint");
        return {};
    }
    // Halves the range of t until x is met. This requires x to grow along the curve, which holds
    // as long as the control point lies between both ends.
    constexpr double tolerance = 1e-7;
    float t = 0.5F;
    float min = 0;
    float max = 1;
    // A float may be too coarse for the tolerance, so stop when t no longer changes.
    for (float last = -1; t != last;) {
        const double found = curveValue(p0.x, p1.cpx, p1.x, t);
        if (std::abs(found - x) < tolerance)
            break;
        last = t;
        if (x > found) {
            min = t;
            t += (max - t) * 0.5F;
        } else {
            max = t;
            t -= (t - min) * 0.5F;
        }
    }
    return { t, curveValue(p0.y, p1.cpy, p1.y, t) };
}

double curveIntersectionWithXForPoint(double x, const WsGraphPoint& point, const TransformGraph& graph)
{
    const auto i = graph.indexOf(point);
    // The first point ends no segment, so it is treated like one that was not found.
    return i > 0 ? curveIntersectionWithX(x, graph[i - 1], graph[i]).y : -1;
}

void moveControlPointBetweenP0P1(const WsGraphPoint& p0, WsGraphPoint& p1, double x, double y, float t)
{
    // At its ends, no control point can move the curve; close to them, it would have to be very far away.
    t = std::clamp(t, 0.01F, 0.99F);
    const float u = 1 - t;
    const float a = u * u;
    const float b = t * t;
    const float w = 2 * t * u;
    // Solves the curve equation for the control point. For a curve from (0, 0) to (1, 1) grabbed
    // at t = 0.5 and dragged to (0.5, 0.8), y becomes (0.8 - 0.25) / 0.5 = 1.1 and x (0.5 - 0.25)
    // / 0.5 = 0.5. The control point may thus leave the graph; correctCurves() brings back a curve
    // that does so too.
    p1.cpy = (std::clamp(y, 0.0, 1.0) - a * p0.y - b * p1.y) / w;
    p1.cpx = (x - a * p0.x - b * p1.x) / w;
}

void correctCurves(TransformGraph& graph, int xmax)
{
    const double step = 1.0 / std::max(xmax, 1);
    const WsGraphPoint* previous = nullptr;
    for (auto& point : graph) {
        // No segment ends at the first point, so it cannot hold a curve.
        if (point.isCurve && previous)
            correctCurve(*previous, point, step);
        else
            point.isCurve = false;
        previous = &point;
    }
}

qsizetype pointAtX(double x, const TransformGraph& graph, int xmax)
{
    const auto found = std::ranges::find_if(
        graph, [&](const WsGraphPoint& point) { return stepOf(point.x, xmax) == stepOf(x, xmax); });
    return found == graph.end() ? -1 : found - graph.begin();
}

TransformGraph pointsInclusiveBetweenX0AndX1(double x0, double x1, const TransformGraph& graph, int xmax)
{
    return pointsWhose(graph, xmax, [&](int step) { return step >= stepOf(x0, xmax) && step <= stepOf(x1, xmax); });
}

// Empty if x0 and x1 are in the same step or in neighbouring ones.
TransformGraph pointsExclusiveBetweenX0AndX1(double x0, double x1, const TransformGraph& graph, int xmax)
{
    return pointsWhose(graph, xmax, [&](int step) { return step > stepOf(x0, xmax) && step < stepOf(x1, xmax); });
}

QVariantList graphToList(const TransformGraph& graph)
{
    QVariantList list;
    for (const auto& point : graph)
        list.append(QVariant::fromValue(point));
    return list;
}

TransformGraph graphFromList(const QVariant& list)
{
    TransformGraph graph;
    // Anything but a list is converted to an empty one, and so gives an empty graph.
    for (const auto& member : list.toList())
        if (member.metaType() == QMetaType::fromType<WsGraphPoint>())
            graph.append(member.value<WsGraphPoint>());
    // Evaluation relies on this order. The sort is stable, so the points of a vertical jump keep
    // theirs.
    std::ranges::stable_sort(graph, {}, &WsGraphPoint::x);
    return graph;
}

QByteArray archivedGraph(const TransformGraph& graph) { return KeyedArchiver::archivedData(graphToList(graph)); }

TransformGraph unarchivedGraph(const QByteArray& archive)
{
    const auto list = KeyedUnarchiver::unarchivedObject(archive);
    const auto graph = graphFromList(list);
    // Stricter than graphFromList(): if a single entry was skipped, the sizes differ and the
    // archive is refused. An empty list is still accepted.
    if (list.metaType() != QMetaType::fromType<QVariantList>() || graph.size() != list.toList().size())
        throw ArchiveError(QStringLiteral("The file holds no graph."));
    return graph;
}
