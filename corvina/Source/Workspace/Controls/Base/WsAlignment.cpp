/*
 * Compares rectangles by reducing each to a horizontal and a vertical WsSpan. The tests for
 * enclosing and overlapping need both axes to agree, while isAligned() looks for one matching
 * feature. Vertical positions grow upwards, so `low` is the bottom edge.
 */
#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"

#include <algorithm>
#include <cmath>

bool WsSpan::overlaps(const WsSpan& other) const
{
    // A point counts only strictly inside: for the span 0 to 4, a point at 2 overlaps, but those
    // at 0 and 4 do not.
    if (other.length == 0)
        return low < other.low && other.low < high;
    // For 0 to 2 and 2 to 4 this compares 2 > 2, so touching is not enough.
    return std::min(high, other.high) > std::max(low, other.low);
}

bool encloses(const QRectF& outer, const QRectF& inner)
{
    const auto within = [](const WsSpan& large, const WsSpan& small) {
        return large.low <= small.low && small.high <= large.high;
    };
    return !inner.isEmpty() && within(WsSpan::horizontal(outer), WsSpan::horizontal(inner))
        && within(WsSpan::vertical(outer), WsSpan::vertical(inner));
}

bool overlaps(const QRectF& a, const QRectF& b)
{
    // The checks for empty rectangles are needed because WsSpan would accept a zero-length `b`.
    return !a.isEmpty() && !b.isEmpty() && WsSpan::horizontal(a).overlaps(WsSpan::horizontal(b))
        && WsSpan::vertical(a).overlaps(WsSpan::vertical(b));
}

QPointF withoutRoundingError(const QPointF& location)
{
    // Only values next to zero change: 0.1 + 0.2 - 0.3, about 5.6e-17, becomes 0, while 0.001
    // stays.
    const auto clean = [](double value) { return std::abs(value) < 1e-9 ? 0 : value; };
    return {clean(location.x()), clean(location.y())};
}

bool isAligned(const WsAlignedShape& dragged, const WsAlignedShape& other, int flags)
{
    using namespace WsAlignmentFlag;
    if (dragged.unitRect == QRectF())
        return false;
    const auto x = WsSpan::horizontal(dragged.unitRect), y = WsSpan::vertical(dragged.unitRect);
    const auto otherX = WsSpan::horizontal(other.unitRect), otherY = WsSpan::vertical(other.unitRect);
    // True for a shape above or below, as it only means that the two share some horizontal extent.
    const bool isAbove = x.overlaps(otherX);
    const bool isBeside = y.overlaps(otherY);
    const bool haveLabels = dragged.labelHeight && other.labelHeight;
    // Opposite edges count only if the shapes really meet: a dragged bottom at 2 matches another's
    // top at 2 only if they overlap horizontally. Equal edges match at any distance.
    const std::pair<int, bool> features[] = {
        {BottomEdge, y.low == otherY.low || (y.low == otherY.high && isAbove)},
        {TopEdge, y.high == otherY.high || (y.high == otherY.low && isAbove)},
        {HorizontalCenter, x.center == otherX.center},
        {VerticalCenter, y.center == otherY.center},
        {LeftEdge, x.low == otherX.low || (x.low == otherX.high && isBeside)},
        {RightEdge, x.high == otherX.high || (x.high == otherX.low && isBeside)},
        {LabelLine, haveLabels && y.low + *dragged.labelHeight == otherY.low + *other.labelHeight},
    };
    return std::ranges::any_of(
        features, [=](const auto& feature) { return (flags & feature.first) && feature.second; });
}
