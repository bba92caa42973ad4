// Points, sizes and rectangles: placing, fitting, cutting and mapping them. From any thread.
//
// Here y grows upwards, as on the stage and in graphs: the top of a rectangle is its edge with the greater y. A widget
// converts such coordinates in a single place, with WsRectFlipped().
#pragma once

#include <QPointF>
#include <QRectF>
#include <QString>
#include <QTransform>
#include <array>

// Nine points of a rectangle, row by row from the top. Any other value means no position.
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

// Converts a rectangle between y growing upwards and downwards, in a view of that height.
QRectF WsRectFlipped(const QRectF& rect, double height);
// Unlike QRectF::contains(), excludes the far edges, so that a point is in only one of two adjacent rectangles.
bool WsPointInRect(QPointF point, const QRectF& rect);

// ---- Positions and alignment ----

// Without a position, returns the origin.
QPointF WsRectPointAtPosition(const QRectF& rect, WsRectPosition position);
// Moves the rectangle so that its point at `position` lies on `point`; without a position it stays where it is.
QRectF WsRectPlaceAtPosition(const QRectF& rect, WsRectPosition position, QPointF point);
QRectF WsRectAlignInRect(
    const QRectF& rect, WsRectPosition position, const QRectF& bounds, WsRectPosition boundsPosition);

// ---- Making and rounding ----

inline QRectF WsRectFromPoints(QPointF p, QPointF q) { return QRectF(p, q).normalized(); }
// Rounds origin and size separately: the origin downwards, the size towards zero.
QRectF WsRectFloor(const QRectF& rect);

// ---- Containing and crossing ----

// Also true for an `inner` of zero size.
bool WsRectContainsRect(const QRectF& inner, const QRectF& outer);
bool WsRectSizeFits(const QRectF& rect, const QRectF& bounds);
// Keeps the size; a rectangle that is too large stays where it is.
QRectF WsRectMoveInside(const QRectF& rect, const QRectF& bounds);
QPointF WsPointClampToRect(QPointF point, const QRectF& rect);

// ---- Offered: Corvina does not call these ----

// The distance from the point of `a` to that of `b`.
QSizeF WsRectOffsetBetweenPositions(
    const QRectF& a, WsRectPosition positionA, const QRectF& b, WsRectPosition positionB);
WsRectPosition WsPositionOpposite(WsRectPosition position);

inline QRectF WsRectStandardize(const QRectF& rect) { return rect.normalized(); }
inline QRectF WsRectSwapSize(const QRectF& rect) { return rect.transposed(); }
QRectF WsRectBoundingFourPoints(const WsCorners& points);
// Unlike QRectF::united(), also includes rectangles of zero size.
QRectF WsRectUnion(const QRectF& rect, const QRectF& other);
// As WsRectFloor(), to multiples of the steps.
QRectF WsRectSnapToGrid(const QRectF& rect, double stepX, double stepY);
// The largest rectangle inside whose edges are whole numbers.
QRectF WsRectIntegralInside(const QRectF& rect);
// Moves the edges to the middle of pixels, for sharp lines.
QRectF WsRectHalfPixelAligned(const QRectF& rect);

QRectF WsRectScaleSize(const QRectF& rect, double sx, double sy);
QRectF WsRectScaleSizeUniform(const QRectF& rect, double factor);
QRectF WsRectScaleAboutCenter(const QRectF& rect, double sx, double sy);
QRectF WsRectScaleAboutCenterUniform(const QRectF& rect, double factor);
// Width divided by height; 0 if the height is 0.
double WsRectAspectRatio(const QRectF& rect);
inline bool WsRectIsLandscape(const QRectF& rect) { return rect.height() < rect.width(); }
bool WsRectLongerSideInRange(const QRectF& rect, double min, double max);
// Moves the origin inside, then cuts off what is still outside.
QRectF WsRectPullInside(const QRectF& rect, const QRectF& bounds);
// Shortens the rectangle by `cut` if that crosses its full width or height; otherwise returns it unchanged.
QRectF WsRectSubtractRect(const QRectF& rect, const QRectF& cut);
// The sides of a rectangle, in the order in which an outline is walked.
enum class WsRectSide { Bottom, Right, Top, Left };
// True if a segment that is parallel to that side touches the rectangle.
bool WsRectIntersectsSegment(WsRectSide side, QPointF p1, QPointF p2, const QRectF& rect);
// Segments that touch at their ends intersect; parallel segments never do.
bool WsSegmentsIntersect(QPointF a, QPointF b, QPointF c, QPointF d, QPointF* point = nullptr);
// Returns true if the segment crosses the outline, and the first point where it does.
bool WsSegmentCrossRect(const QRectF& rect, QPointF p1, QPointF p2, QPointF* point = nullptr);

// The largest rectangle that fits into the bounds with the same origin and proportions. An empty rectangle becomes the
// bounds.
QRectF WsRectScaleToFitWithScale(const QRectF& rect, const QRectF& bounds, double* factor);
QRectF WsRectScaleToFit(const QRectF& rect, const QRectF& bounds);
// Does not change a rectangle that is already inside the bounds.
QRectF WsRectShrinkToFit(const QRectF& rect, const QRectF& bounds);
// The largest rectangle that fits into the bounds with the same centre and proportions.
QRectF WsRectFitAboutCenterWithScale(const QRectF& rect, const QRectF& bounds, double* factor = nullptr);
// Centred in the bounds, and shrunk if it is too large for them.
QRectF WsRectCenterInRect(const QRectF& rect, const QRectF& bounds);
QSizeF WsSizeWithAspectInside(QSizeF aspectSize, QSizeF bounds);
QSizeF WsSizeConstrainToMax(QSizeF size, QSizeF maxSize, bool keepAspect);
QSizeF WsSizeConstrainToMin(QSizeF size, QSizeF minSize, bool keepAspect);
QSizeF WsSizeConstrainToMaxDimension(QSizeF size, double max, bool keepAspect);
QSizeF WsSizeConstrainToMinDimension(QSizeF size, double min, bool keepAspect);
// Swaps width and height, unless the angle is a multiple of 180 degrees.
QSizeF WsSizeForRotation(QSizeF size, int degrees);

inline QPointF WsPointApplyTransform(QPointF point, const QTransform& transform) { return transform.map(point); }
// Maps the origin as a point and the size as a vector.
QRectF WsRectApplyTransform(const QRectF& rect, const QTransform& transform);
// Maps a point from one rectangle to the same relative place in another. Returns the same point if `from` has no width
// or no height.
QPointF WsPointMapBetweenRects(QPointF point, const QRectF& from, const QRectF& to);
QPointF WsPointMapBetweenRectsUnchecked(QPointF point, const QRectF& from, const QRectF& to);
// Also swaps the axes if one rectangle is wide and the other is not.
QPointF WsPointMapBetweenRectsOriented(QPointF point, const QRectF& from, const QRectF& to);
QRectF WsRectMapBetweenRects(const QRectF& rect, const QRectF& from, const QRectF& to);
QRectF WsRectMapBetweenRectsOriented(const QRectF& rect, const QRectF& from, const QRectF& to, bool plain);
QTransform WsTransformMappingRect(const QRectF& from, const QRectF& to);

// Positive angles turn counter-clockwise.
QTransform WsRotationAboutRectCenter(const QRectF& rect, double degrees);
QTransform WsRotationAboutSizeCenter(QSizeF size, double degrees);
// Rotates content of that size and moves it back to the origin. Only for -360 to 270 degrees in steps of 90; other
// angles return the identity.
QTransform WsQuarterTurnTransform(QSizeF size, int degrees);
// Rotates a point together with the box that contains it, and sets `box` to the size of the rotated box.
QPointF WsPointRotateQuarterTurns(QPointF point, QSizeF& box, int turns);
// Counter-clockwise from the origin; with a transform, rounded to whole numbers and from the lowest corner.
WsCorners WsRectTransformCorners(const QRectF& rect, const QTransform* transform);
QRectF WsRectTransformedBounds(const QRectF& rect, const QTransform* transform);

// In radians, from 0 to 2 pi, except that straight down is -pi/2.
double WsPointAngle(QPointF vector);
// Moves the point by `distance` on each axis, away from `from`.
QPointF WsPointMoveAway(QPointF point, QPointF from, QSizeF distance);
void WsLogRect(const QString& label, const QRectF& rect);
