// The handles by which the user resizes a rectangle, and the shapes that it keeps meanwhile. As in WsGeometry.h, y
// grows upwards. From any thread.
#pragma once

#include "corvina/Source/UI/Drawing/WsGeometry.h"

// In the order in which they take a click.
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

// The zones of the handles cover these bounds without gaps. A third of each lies outside the rectangle, unless they
// are to be `inside`.
QRectF WsRectHandleBounds(bool inside, double handleSize, const QRectF& rect);
QRectF WsRectHandleZone(WsRectHandle handle, bool inside, double handleSize, const QRectF& rect);
WsRectHandle WsRectHandleAtPoint(QPointF point, bool inside, double handleSize, const QRectF& rect);
// The first position whose square, centred on it, contains the point.
WsRectPosition WsRectPositionAtPoint(QPointF point, QSizeF squareSize, const QRectF& rect);

enum class WsSideEdge { None, Left, Right };
// The edge that is nearer to the point than that fraction of the width. The point's y does not matter.
WsSideEdge WsRectHitTestSideEdges(QPointF point, double fraction, const QRectF& rect);

// Drags one position of the rectangle to the point. A positive `aspect` (width by height) is kept: the corner opposite
// a dragged one stays, and beside a dragged edge the rectangle grows to both sides. Past the opposite edge the size
// becomes negative.
QRectF WsRectResizeByHandle(const QRectF& rect, WsRectPosition position, QPointF point, double aspect);
// The same for a rectangle that is drawn out from its origin.
QRectF WsRectResizeToPoint(const QRectF& rect, QPointF point, double aspect);

// Shortens one side so that the size has the aspect.
QSizeF WsSizeFitToAspect(double aspect, QSizeF size);
QSizeF WsSizeFitToAspectFloor(double aspect, QSizeF size);
// Projects the vector on the diagonal of a rectangle with that aspect.
QPointF WsPointProjectOnAspect(QPointF vector, double aspect);

struct WsAspectRatio {
    int first;
    int second;
    friend bool operator==(WsAspectRatio, WsAspectRatio) = default;
};
// The usual name of a ratio, such as 16:9 or 3:4. One without a name is 100 to the longer side.
WsAspectRatio WsAspectRatioComponents(double ratio);
