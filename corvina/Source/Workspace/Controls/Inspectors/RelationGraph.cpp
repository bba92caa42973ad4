#include "corvina/Source/Workspace/Controls/Inspectors/RelationGraph.h"

namespace {

TransformGraph proportionalGraph(float first, float other)
{
    if (first == 0)
        return {{0, other}, {1 - other, 1}};
    if (other == 0)
        return {{first, 0}, {1, 1 - first}};
    return {{0, 0}, {other > first ? first / other : 1, other < first ? other / first : 1}};
}

TransformGraph meetingGraph(float first, float other)
{
    TransformGraph graph {{first, other}};
    if (first != 0)
        graph.prepend({0, 0});
    if (first != 1)
        graph.append({1, 1});
    return graph;
}

bool isInside(double y) { return y >= 0 && y <= 1; }

// Where the segment passes the bound; a vertical one does so at its own x.
WsGraphPoint crossing(const WsGraphPoint& from, const WsGraphPoint& to, double bound)
{
    if (from.x == to.x)
        return {from.x, bound};
    const auto slope = float((to.y - from.y) / (to.x - from.x));
    return {float(from.x + (bound - from.y) / slope), bound};
}

// Shifts the graph vertically, and clips it to the range from 0 to 1.
TransformGraph shiftedGraph(const TransformGraph& graph, float difference)
{
    TransformGraph shifted;
    const auto add = [&shifted](const WsGraphPoint& point) {
        if (shifted.isEmpty() || shifted.last() != point)
            shifted.append(point);
    };
    std::optional<WsGraphPoint> last;
    for (auto point : graph) {
        point.y += difference;
        const bool isBeyond = last && ((last->y > 1 && point.y > 1) || (last->y < 0 && point.y < 0));
        if (last && !isBeyond && (point.y < 0 || last->y < 0))
            add(crossing(*last, point, 0));
        else if (last && !isBeyond && (point.y > 1 || last->y > 1))
            add(crossing(*last, point, 1));
        if (isInside(point.y))
            add(point);
        last = point;
    }
    if (shifted.size() > 1)
        return shifted;
    // At most one end of the graph is left. Alone, it would go on to the upper right corner.
    const double y = difference < 0 ? 0 : 1;
    return {{0, y}, {1, y}};
}

}  // namespace

std::optional<TransformGraph> relationGraph(
    MappingRelation relation, float first, float other, const TransformGraph& graph)
{
    switch (relation) {
    case MappingRelation::Proportional: return proportionalGraph(first, other);
    case MappingRelation::Meeting: return meetingGraph(first, other);
    case MappingRelation::Offset: break;
    default: return TransformGraph();
    }
    if (graphContainsCurve(graph))
        return {};
    return first == other ? graph : shiftedGraph(graph, other - first);
}
