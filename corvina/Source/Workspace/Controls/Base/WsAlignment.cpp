#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"

#include <algorithm>

namespace {

// Of floats, to which snapping rounds.
struct Span {
    Span(double start, double length) : low(float(start)), high(low + float(length)), center(low + float(length) / 2) {}

    bool overlaps(const Span& other) const
    {
        if (other.low == other.high)
            return low < other.low && other.low < high;
        return std::min(high, other.high) > std::max(low, other.low);
    }

    float low, high, center;
};

}  // namespace

bool isAligned(const WsAlignedShape& dragged, const WsAlignedShape& other, int flags)
{
    using namespace WsAlignmentFlag;
    if (dragged.unitRect == QRectF())
        return false;
    const Span x(dragged.unitRect.x(), dragged.unitRect.width()), y(dragged.unitRect.y(), dragged.unitRect.height());
    const Span otherX(other.unitRect.x(), other.unitRect.width()), otherY(other.unitRect.y(), other.unitRect.height());
    const bool isAbove = x.overlaps(otherX);
    const bool isBeside = y.overlaps(otherY);
    const bool haveLabels = dragged.labelHeight && other.labelHeight;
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
