// Which features of a screen control that is dragged may line up with those of others.
#pragma once

#include <QRectF>
#include <optional>

namespace WsAlignmentFlag {

enum : int {
    VerticalCenter = 0x1,
    BottomEdge = 0x2,
    TopEdge = 0x4,
    LabelLine = 0x10,
    HorizontalCenter = 0x100,
    RightEdge = 0x200,
    LeftEdge = 0x400,

    Vertical = 0x77,
    Horizontal = 0x700,
    EdgesAndCenters = 0x707,
};

}  // namespace WsAlignmentFlag

// The extent of a rectangle along one axis. In floats, to which snapping rounds: only so are edges ever equal.
struct WsSpan {
    static WsSpan horizontal(const QRectF& rect) { return {rect.x(), rect.width()}; }
    static WsSpan vertical(const QRectF& rect) { return {rect.y(), rect.height()}; }
    WsSpan(double start, double size)
        : low(float(start)), high(float(start + size)), center(float(start + size / 2)), length(float(size))
    {
    }

    // Spans that only touch do not overlap; `other` without length does when it lies inside.
    bool overlaps(const WsSpan& other) const;

    float low, high, center, length;
};

// In floats too, and never true for an empty rectangle. Equal ones enclose each other.
bool encloses(const QRectF& outer, const QRectF& inner);
bool overlaps(const QRectF& a, const QRectF& b);
// Fractions of a block that should add up to the lower or left edge of the stage may miss it by a hair.
QPointF withoutRoundingError(const QPointF& location);

// A control as far as lining up goes, in blocks.
struct WsAlignedShape {
    QRectF unitRect;
    std::optional<float> labelHeight {};
};

// Whether one of the features is at exactly the same place in both, or the two touch along the edge.
bool isAligned(const WsAlignedShape& dragged, const WsAlignedShape& other, int flags);
