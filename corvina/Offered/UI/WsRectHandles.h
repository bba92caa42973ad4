// The handles with which the user resizes a rectangle, and functions that keep its aspect ratio. As in WsGeometry.h, y
// grows upwards. Thread-safe.
#pragma once

#include "corvina/Source/UI/Drawing/WsGeometry.h"

// Where handles overlap, a click goes to the first in this order.
enum WsRectHandle : unsigned {
    WsHandleNone,
    WsHandleTopLeft,
    WsHandleTopRight,
    WsHandleBottomLeft,
    WsHandleBottomRight,
    WsHandleLeft,
    WsHandleTop,
    WsHandleRight,
    WsHandleBottom,
    WsHandleBody,
};

WsRectPosition WsPositionFromHandle(WsRectHandle handle);
WsRectHandle WsHandleFromPosition(WsRectPosition position);

// The bounds of all handles, which cover them without gaps. A third of each handle is outside the rectangle, unless
// `inside` is set.
QRectF WsRectHandleBounds(bool inside, double handleSize, const QRectF& rect);
QRectF WsRectHandleZone(WsRectHandle handle, bool inside, double handleSize, const QRectF& rect);
WsRectHandle WsRectHandleAtPoint(QPointF point, bool inside, double handleSize, const QRectF& rect);
// The first position for which a square around it contains the point.
WsRectPosition WsRectPositionAtPoint(QPointF point, QSizeF squareSize, const QRectF& rect);

enum class WsSideEdge { None, Left, Right };
// The left or right edge, if its distance to the point is less than this fraction of the width. Ignores y.
WsSideEdge WsRectHitTestSideEdges(QPointF point, double fraction, const QRectF& rect);

// Drags a corner or edge of the rectangle to the point. A positive `aspect` (width by height) is kept: the opposite
// corner stays in place; if an edge is dragged, the rectangle grows to both sides of it. Beyond the opposite edge, the
// size becomes negative.
QRectF WsRectResizeByHandle(const QRectF& rect, WsRectPosition position, QPointF point, double aspect);
// The same for dragging the corner opposite the origin.
QRectF WsRectResizeToPoint(const QRectF& rect, QPointF point, double aspect);

// Reduces the width or the height to get this aspect ratio.
QSizeF WsSizeFitToAspect(double aspect, QSizeF size);
QSizeF WsSizeFitToAspectFloor(double aspect, QSizeF size);
// Projects the vector onto the diagonal of a rectangle with this aspect ratio.
QPointF WsPointProjectOnAspect(QPointF vector, double aspect);

struct WsAspectRatio {
    int first;
    int second;
    friend bool operator==(WsAspectRatio, WsAspectRatio) = default;
};
// A common ratio, such as 16:9 or 3:4. For any other, `first` is 100 and `second` the longer side.
WsAspectRatio WsAspectRatioComponents(double ratio);
