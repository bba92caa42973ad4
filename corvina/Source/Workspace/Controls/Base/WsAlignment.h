// The features of a dragged screen control that may snap to those of other controls.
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

// The extent of a rectangle along one axis. In floats, because snapping rounds to floats: as doubles, aligned edges
// would never compare equal.
struct WsSpan {
    static WsSpan horizontal(const QRectF& rect) { return {rect.x(), rect.width()}; }
    static WsSpan vertical(const QRectF& rect) { return {rect.y(), rect.height()}; }
    WsSpan(double start, double size)
        : low(float(start)), high(float(start + size)), center(float(start + size / 2)), length(float(size))
    {
    }

    // Spans that only touch do not overlap. A zero-length `other` overlaps if it lies inside.
    bool overlaps(const WsSpan& other) const;

    float low, high, center, length;
};

// Compares floats, too. False for an empty rectangle; equal rectangles enclose each other.
bool encloses(const QRectF& outer, const QRectF& inner);
bool overlaps(const QRectF& a, const QRectF& b);
// Corrects rounding errors: fractions of a block that should add up to the lower or left edge of the stage can miss it
// slightly.
QPointF withoutRoundingError(const QPointF& location);

// What alignment needs to know of a control. Lengths are in blocks.
struct WsAlignedShape {
    QRectF unitRect;
    std::optional<float> labelHeight {};
};

// True if one of the features in `flags` is at exactly the same place in both, or the two touch along an edge.
bool isAligned(const WsAlignedShape& dragged, const WsAlignedShape& other, int flags);
