// Points, sizes and rectangles: placing, fitting, cutting and mapping them. From any thread.
//
// Here y grows upwards, as on the stage and in graphs: the top of a rectangle is its edge with the greater y. A widget
// turns such coordinates once, at its edge, with WsRectFlipped().
#pragma once

#include <QPointF>
#include <QRectF>
#include <QString>
#include <QTransform>
#include <array>

// Nine points of a rectangle, row by row from the top. Any other number counts as none.
enum WsRectPosition : unsigned {
    WsPositionNone,
    WsPositionTopLeft,
    WsPositionTop,
    WsPositionTopRight,
    WsPositionLeft,
    WsPositionCenter,
    WsPositionRight,
    WsPositionBottomLeft,
    WsPositionBottom,
    WsPositionBottomRight,
};

using WsCorners = std::array<QPointF, 4>;

// The same area in a view of that height whose y runs the other way.
QRectF WsRectFlipped(const QRectF& rect, double height);
// Unlike QRectF::contains(), leaves out the far edges, so that a point lies in only one of two neighbours.
bool WsPointInRect(QPointF point, const QRectF& rect);

// ---- Positions and alignment ----

// Without a position, the origin.
QPointF WsRectPointAtPosition(const QRectF& rect, WsRectPosition position);
// Moves the rectangle so that its point at `position` lies on `point`; without a position it stays where it is.
QRectF WsRectPlaceAtPosition(const QRectF& rect, WsRectPosition position, QPointF point);
QRectF WsRectAlignInRect(
    const QRectF& rect, WsRectPosition position, const QRectF& bounds, WsRectPosition boundsPosition);
// The way from the point of `a` to that of `b`.
QSizeF WsRectOffsetBetweenPositions(
    const QRectF& a, WsRectPosition positionA, const QRectF& b, WsRectPosition positionB);
WsRectPosition WsPositionOpposite(WsRectPosition position);

// ---- Making and rounding ----

inline QRectF WsRectStandardize(const QRectF& rect) { return rect.normalized(); }
inline QRectF WsRectFromPoints(QPointF p, QPointF q) { return QRectF(p, q).normalized(); }
inline QRectF WsRectSwapSize(const QRectF& rect) { return rect.transposed(); }
QRectF WsRectBoundingFourPoints(const WsCorners& points);
// Unlike with QRectF::united(), a rectangle without size counts, too.
QRectF WsRectUnion(const QRectF& rect, const QRectF& other);
// These two round origin and size separately: downwards, and towards zero.
QRectF WsRectFloor(const QRectF& rect);
QRectF WsRectSnapToGrid(const QRectF& rect, double stepX, double stepY);
// The largest rectangle inside whose edges are whole numbers.
QRectF WsRectIntegralInside(const QRectF& rect);
// Edges in the middle of pixels, for sharp lines.
QRectF WsRectHalfPixelAligned(const QRectF& rect);

QRectF WsRectScaleSize(const QRectF& rect, double sx, double sy);
QRectF WsRectScaleSizeUniform(const QRectF& rect, double factor);
QRectF WsRectScaleAboutCenter(const QRectF& rect, double sx, double sy);
QRectF WsRectScaleAboutCenterUniform(const QRectF& rect, double factor);
// Width by height; 0 without height.
double WsRectAspectRatio(const QRectF& rect);
inline bool WsRectIsLandscape(const QRectF& rect) { return rect.height() < rect.width(); }
bool WsRectLongerSideInRange(const QRectF& rect, double min, double max);

// ---- Containing and crossing ----

// Also true for an `inner` without size.
bool WsRectContainsRect(const QRectF& inner, const QRectF& outer);
bool WsRectSizeFits(const QRectF& rect, const QRectF& bounds);
// Keeps the size; a rectangle that is too large stays where it is.
QRectF WsRectMoveInside(const QRectF& rect, const QRectF& bounds);
// Moves the origin inside, and cuts off what sticks out then.
QRectF WsRectPullInside(const QRectF& rect, const QRectF& bounds);
QPointF WsPointClampToRect(QPointF point, const QRectF& rect);
// Shortens the rectangle by a cut that goes all the way across it; other cuts leave it as it is.
QRectF WsRectSubtractRect(const QRectF& rect, const QRectF& cut);

// The sides of a rectangle, in the order in which an outline is walked.
enum class WsRectSide { Bottom, Right, Top, Left };
// Whether a segment that runs parallel to that side touches the rectangle.
bool WsRectIntersectsSegment(WsRectSide side, QPointF p1, QPointF p2, const QRectF& rect);
// Segments that touch with their ends intersect, parallel ones never do.
bool WsSegmentsIntersect(QPointF a, QPointF b, QPointF c, QPointF d, QPointF* point = nullptr);
// Whether the segment crosses the outline, and where it does so first.
bool WsSegmentCrossRect(const QRectF& rect, QPointF p1, QPointF p2, QPointF* point = nullptr);

// ---- Fitting ----

// As large as fits into the bounds with the same origin and shape. An empty rectangle becomes the bounds.
QRectF WsRectScaleToFitWithScale(const QRectF& rect, const QRectF& bounds, double* factor);
QRectF WsRectScaleToFit(const QRectF& rect, const QRectF& bounds);
// Leaves a rectangle alone that lies within the bounds.
QRectF WsRectShrinkToFit(const QRectF& rect, const QRectF& bounds);
// As large as fits into the bounds with the same centre and shape.
QRectF WsRectFitAboutCenterWithScale(const QRectF& rect, const QRectF& bounds, double* factor = nullptr);
// In the middle of the bounds, and shrunk if it is too large for them.
QRectF WsRectCenterInRect(const QRectF& rect, const QRectF& bounds);
QSizeF WsSizeWithAspectInside(QSizeF aspectSize, QSizeF bounds);
QSizeF WsSizeConstrainToMax(QSizeF size, QSizeF maxSize, bool keepAspect);
QSizeF WsSizeConstrainToMin(QSizeF size, QSizeF minSize, bool keepAspect);
QSizeF WsSizeConstrainToMaxDimension(QSizeF size, double max, bool keepAspect);
QSizeF WsSizeConstrainToMinDimension(QSizeF size, double min, bool keepAspect);
// Exchanges the sides, unless the angle is a multiple of 180 degrees.
QSizeF WsSizeForRotation(QSizeF size, int degrees);

// ---- Mapping and turning ----

inline QPointF WsPointApplyTransform(QPointF point, const QTransform& transform) { return transform.map(point); }
// Maps the origin as a point and the size as a vector.
QRectF WsRectApplyTransform(const QRectF& rect, const QTransform& transform);
// The point that lies in `to` as this one does in `from`; the same point when `from` has no width or no height.
QPointF WsPointMapBetweenRects(QPointF point, const QRectF& from, const QRectF& to);
QPointF WsPointMapBetweenRectsUnchecked(QPointF point, const QRectF& from, const QRectF& to);
// Exchanges the axes when one rectangle is wide and the other is not.
QPointF WsPointMapBetweenRectsOriented(QPointF point, const QRectF& from, const QRectF& to);
QRectF WsRectMapBetweenRects(const QRectF& rect, const QRectF& from, const QRectF& to);
QRectF WsRectMapBetweenRectsOriented(const QRectF& rect, const QRectF& from, const QRectF& to, bool plain);
QTransform WsTransformMappingRect(const QRectF& from, const QRectF& to);

// Positive angles turn counter-clockwise.
QTransform WsRotationAboutRectCenter(const QRectF& rect, double degrees);
QTransform WsRotationAboutSizeCenter(QSizeF size, double degrees);
// Turns content of that size and moves it back to the origin. Only for -360 to 270 degrees in steps of 90; other
// angles give the identity.
QTransform WsQuarterTurnTransform(QSizeF size, int degrees);
// Turns a point with the box that it lies in, and leaves the turned box in `box`.
QPointF WsPointRotateQuarterTurns(QPointF point, QSizeF& box, int turns);
// Counter-clockwise from the origin; with a transform, rounded to whole numbers and from the lowest corner.
WsCorners WsRectTransformCorners(const QRectF& rect, const QTransform* transform);
QRectF WsRectTransformedBounds(const QRectF& rect, const QTransform* transform);

// In radians, 0 to 2 pi; straight down is -pi/2.
double WsPointAngle(QPointF vector);
// Moves the point by `distance` on each axis, away from `from`.
QPointF WsPointMoveAway(QPointF point, QPointF from, QSizeF distance);
void WsLogRect(const QString& label, const QRectF& rect);
