/*
 * Computes with points, sizes and rectangles and keeps no state between calls. Larger operations
 * are put together from smaller ones: alignment and scaling about the centre go through
 * WsRectPlaceAtPosition(), the mapping of rectangles through the mapping of two opposite corners,
 * and transformed bounds through WsRectTransformCorners(). Since y grows upwards while Qt's names
 * assume the opposite, bottom() is the edge with the greater y, which is the top here. Results may
 * have a negative size where a function does not normalize them.
 */
#include "corvina/Source/UI/Drawing/WsGeometry.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "platform/base/Log.h"

namespace {

bool isPosition(WsRectPosition position) { return position >= WsPositionTopLeft && position <= WsPositionBottomRight; }

// Positive if `b` points counter-clockwise from `a`, zero if the two are parallel; its size is
// twice the area of the triangle between them.
double cross(QPointF a, QPointF b) { return a.x() * b.y() - a.y() * b.x(); }

// The corner with the greatest x and y, which is the top right one here in spite of Qt's name.
QPointF farCorner(const QRectF& rect) { return rect.bottomRight(); }

// The part of a segment, in fractions of its length, that has not been cut off yet.
struct Stretch {
    // `begin` only grows and `end` only shrinks, so a stretch that has become empty stays empty
    // through later cuts.
    double begin = 0;
    double end = 1;

    // Keeps what lies between two edges on one axis.
    void clip(double start, double delta, double edge, double otherEdge)
    {
        // A segment that does not move on this axis lies between the edges entirely or not at all,
        // and dividing by `delta` would fail.
        if (delta == 0) {
            if (start < std::min(edge, otherEdge) || start > std::max(edge, otherEdge))
                end = begin;
            return;
        }
        // From -5 with a delta of 20, the edges 0 and 10 are reached at 0.25 and 0.75. With a
        // negative delta the far edge comes first, hence the minimum and maximum below.
        const double first = (edge - start) / delta, second = (otherEdge - start) / delta;
        begin = std::max(begin, std::min(first, second));
        end = std::min(end, std::max(first, second));
    }
};

}  // namespace

QRectF WsRectFlipped(const QRectF& rect, double height)
{
    // The conversion is its own inverse: in a height of 100, a rectangle 20 high at y 10 goes to
    // 70, and from there back to 10.
    return {rect.x(), height - rect.y() - rect.height(), rect.width(), rect.height()};
}

bool WsPointInRect(QPointF point, const QRectF& rect)
{
    return point.x() >= rect.x() && point.x() < farCorner(rect).x() && point.y() >= rect.y()
        && point.y() < farCorner(rect).y();
}

// ---- Positions and alignment ---------------------------------------------------------------------------------------

QPointF WsRectPointAtPosition(const QRectF& rect, WsRectPosition position)
{
    if (!isPosition(position))
        return rect.topLeft();
    // Position 6, the right one, gives column 2 and row 1, which is the full width and half the
    // height. Rows are counted from the bottom because y grows upwards.
    const unsigned column = (position - 1) % 3, rowFromBottom = 2 - (position - 1) / 3;
    return {rect.x() + 0.5 * column * rect.width(), rect.y() + 0.5 * rowFromBottom * rect.height()};
}

QRectF WsRectPlaceAtPosition(const QRectF& rect, WsRectPosition position, QPointF point)
{
    // Moves by the distance between the rectangle's own point and the target, so the size stays
    // the same.
    return isPosition(position) ? rect.translated(point - WsRectPointAtPosition(rect, position)) : rect;
}

QRectF WsRectAlignInRect(
    const QRectF& rect, WsRectPosition position, const QRectF& bounds, WsRectPosition boundsPosition)
{
    return WsRectPlaceAtPosition(rect, position, WsRectPointAtPosition(bounds, boundsPosition));
}

QSizeF WsRectOffsetBetweenPositions(
    const QRectF& a, WsRectPosition positionA, const QRectF& b, WsRectPosition positionB)
{
    const auto offset = WsRectPointAtPosition(b, positionB) - WsRectPointAtPosition(a, positionA);
    return {offset.x(), offset.y()};
}

WsRectPosition WsPositionOpposite(WsRectPosition position)
{
    // Opposite positions add up to 10: 1 and 9, 2 and 8; the centre, 5, is its own opposite.
    return isPosition(position) ? WsRectPosition(10 - position) : WsPositionNone;
}

// ---- Making and rounding -------------------------------------------------------------------------------------------

QRectF WsRectBoundingFourPoints(const WsCorners& points)
{
    // Starts at the first point, not with an empty rectangle, because the union would include the
    // origin of that one too.
    QRectF bounds(points[0], QSizeF(0, 0));
    for (const auto point : points)
        bounds = WsRectUnion(bounds, {point, QSizeF(0, 0)});
    return bounds;
}

QRectF WsRectUnion(const QRectF& rect, const QRectF& other)
{
    return {QPointF(std::min(rect.x(), other.x()), std::min(rect.y(), other.y())),
        QPointF(std::max(rect.right(), other.right()), std::max(rect.bottom(), other.bottom()))};
}

QRectF WsRectFloor(const QRectF& rect)
{
    // The far edge can move by more than one: x 1.6 with width 2.6 ends at 4.2 before and at 3
    // after.
    return {std::floor(rect.x()), std::floor(rect.y()), std::floor(rect.width()), std::floor(rect.height())};
}

QRectF WsRectSnapToGrid(const QRectF& rect, double stepX, double stepY)
{
    // fmod() takes the sign of the value, so values go towards zero: with a step of 5, 17 becomes
    // 15 and -7 becomes -5. A step of 0 leaves the axis as it is.
    const auto snap = [](double value, double step) { return step == 0 ? value : value - std::fmod(value, step); };
    return {snap(rect.x(), stepX), snap(rect.y(), stepY), snap(rect.width(), stepX), snap(rect.height(), stepY)};
}

QRectF WsRectIntegralInside(const QRectF& rect)
{
    // If no whole number lies between two edges, the size turns negative: 0.2 to 0.8 becomes 1 to
    // 0, which isEmpty() reports as empty.
    return {QPointF(std::ceil(rect.x()), std::ceil(rect.y())),
        QPointF(std::floor(rect.right()), std::floor(rect.bottom()))};
}

QRectF WsRectHalfPixelAligned(const QRectF& rect)
{
    const double x = std::ceil(rect.x()), y = std::ceil(rect.y());
    // The size is the difference of the rounded edges, so both edges end on a half: 1.2 to 4.6
    // becomes 2.5 to 5.5.
    return {x + 0.5, y + 0.5, std::abs(std::ceil(rect.right()) - x), std::abs(std::ceil(rect.bottom()) - y)};
}

QRectF WsRectScaleSize(const QRectF& rect, double sx, double sy)
{
    return {rect.x(), rect.y(), rect.width() * sx, rect.height() * sy};
}

QRectF WsRectScaleSizeUniform(const QRectF& rect, double factor) { return WsRectScaleSize(rect, factor, factor); }

QRectF WsRectScaleAboutCenter(const QRectF& rect, double sx, double sy)
{
    // Scaling moves the centre because the origin stays put, so the result is moved back to the
    // centre of the unscaled rectangle.
    return WsRectPlaceAtPosition(WsRectScaleSize(rect, sx, sy), WsPositionCenter, rect.center());
}

QRectF WsRectScaleAboutCenterUniform(const QRectF& rect, double factor)
{
    return WsRectScaleAboutCenter(rect, factor, factor);
}

double WsRectAspectRatio(const QRectF& rect) { return rect.height() == 0 ? 0 : rect.width() / rect.height(); }

bool WsRectLongerSideInRange(const QRectF& rect, double min, double max)
{
    const double side = std::max(rect.width(), rect.height());
    // std::max() returns the width if the height is not a number, so that case needs its own test.
    // A width that is not a number fails the comparisons.
    return side >= min && side <= max && !std::isnan(rect.height());
}

// ---- Containing and crossing ---------------------------------------------------------------------------------------

bool WsRectContainsRect(const QRectF& inner, const QRectF& outer)
{
    return inner.x() >= outer.x() && inner.right() <= outer.right() && inner.y() >= outer.y()
        && inner.bottom() <= outer.bottom();
}

bool WsRectSizeFits(const QRectF& rect, const QRectF& bounds)
{
    return rect.width() <= bounds.width() && rect.height() <= bounds.height();
}

QRectF WsRectMoveInside(const QRectF& rect, const QRectF& bounds)
{
    // Must come first: a rectangle that is too large would leave a negative range for the origin
    // below.
    if (!WsRectSizeFits(rect, bounds))
        return rect;
    // The origin may go as far as the bounds less the size: with a width of 30 in 0 to 100, x is
    // limited to 0 to 70, so 90 becomes 70.
    return {WsPointClampToRect(rect.topLeft(), {bounds.topLeft(), bounds.size() - rect.size()}), rect.size()};
}

QRectF WsRectPullInside(const QRectF& rect, const QRectF& bounds)
{
    // The size is not reduced when the origin moves: x -10 with width 30 becomes 0 to 30 in bounds
    // from 0 to 100. A rectangle wholly beyond the far edge gets a negative size.
    const double x = std::max(rect.x(), bounds.x()), y = std::max(rect.y(), bounds.y());
    return {x, y, std::min(rect.width(), bounds.right() - x), std::min(rect.height(), bounds.bottom() - y)};
}

QPointF WsPointClampToRect(QPointF point, const QRectF& rect)
{
    // The far edge is applied last, so it wins if the rectangle has a negative size.
    return {
        std::min(std::max(point.x(), rect.x()), rect.right()), std::min(std::max(point.y(), rect.y()), rect.bottom())};
}

QRectF WsRectSubtractRect(const QRectF& rect, const QRectF& cut)
{
    const auto common = rect & cut;
    if (common.isEmpty())
        return rect;
    // Compare the edges, as the size of the common part can have a rounding error.
    if (cut.y() <= rect.y() && cut.bottom() >= rect.bottom())
        return {
            // From 0 to 10, a cut of 0 to 3 leaves 3 to 10, and a cut of 7 to 12 leaves 0 to 7. A
            // cut of 4 to 6 leaves one piece, 0 to 8, as the origin moves only if the cut covers
            // it.
            cut.x() <= rect.x() ? common.right() : rect.x(), rect.y(), rect.width() - common.width(), rect.height()};
    if (cut.x() <= rect.x() && cut.right() >= rect.right())
        return {
            rect.x(), cut.y() <= rect.y() ? common.bottom() : rect.y(), rect.width(), rect.height() - common.height()};
    return rect;
}

bool WsRectIntersectsSegment(WsRectSide side, QPointF p1, QPointF p2, const QRectF& rect)
{
    const bool isVertical = side == WsRectSide::Right || side == WsRectSide::Left;
    // Takes the coordinate across the segment from `p1` alone, so a slight slant is ignored. For a
    // segment parallel to an axis, comparing its bounds with the rectangle is then exact.
    const auto span = WsRectFromPoints(p1, isVertical ? QPointF(p1.x(), p2.y()) : QPointF(p2.x(), p1.y()));
    return span.x() <= rect.right() && span.right() >= rect.x() && span.y() <= rect.bottom()
        && span.bottom() >= rect.y();
}

bool WsSegmentsIntersect(QPointF a, QPointF b, QPointF c, QPointF d, QPointF* point)
{
    const double denominator = cross(b - a, d - c);
    if (std::abs(denominator) < double(std::numeric_limits<float>::epsilon()))
        return false;
    // Solves a + s * (b - a) = c + t * (d - c) for both fractions. For (0, 0) to (4, 4) and (0, 4)
    // to (4, 0) both are 0.5, and the segments meet at (2, 2).
    const double alongFirst = cross(d - c, a - c) / denominator, alongSecond = cross(b - a, a - c) / denominator;
    // Written as a negation so that fractions that are not numbers are refused too. `point` is
    // left untouched whenever the result is false.
    if (!(alongFirst >= 0 && alongFirst <= 1 && alongSecond >= 0 && alongSecond <= 1))
        return false;
    if (point)
        *point = c + alongSecond * (d - c);
    return true;
}

bool WsSegmentCrossRect(const QRectF& rect, QPointF p1, QPointF p2, QPointF* point)
{
    const auto delta = p2 - p1;
    Stretch inside;
    inside.clip(p1.x(), delta.x(), rect.x(), rect.right());
    inside.clip(p1.y(), delta.y(), rect.y(), rect.bottom());
    // From (-5, 5) to (15, 5) through a square from 0 to 10, the stretch is 0.25 to 0.75, and the
    // point is (0, 5). A segment that starts inside has no entry, so the point where it leaves is
    // used.
    const bool enters = inside.begin > 0, leaves = inside.end < 1;
    // An empty stretch means a miss or a mere touch at a corner; a full one means that the segment
    // stays inside and does not cross the outline.
    if (inside.begin >= inside.end || (!enters && !leaves))
        return false;
    if (point)
        *point = p1 + (enters ? inside.begin : inside.end) * delta;
    return true;
}

// ---- Fitting -------------------------------------------------------------------------------------------------------

QRectF WsRectScaleToFitWithScale(const QRectF& rect, const QRectF& bounds, double* factor)
{
    // Neither early return writes `factor`, so the caller has to set it beforehand if it is read
    // afterwards.
    if (bounds.isEmpty())
        return {};
    if (rect.isEmpty())
        return bounds;
    // The tighter axis decides: 20 by 10 in 50 by 50 gives min(2.5, 5) and so 50 by 25. Only the
    // sizes count; the origins of the two rectangles are not compared.
    const double scale = std::min(bounds.width() / rect.width(), bounds.height() / rect.height());
    if (factor)
        *factor = scale;
    return WsRectScaleSizeUniform(rect, scale);
}

QRectF WsRectScaleToFit(const QRectF& rect, const QRectF& bounds)
{
    return WsRectScaleToFitWithScale(rect, bounds, nullptr);
}

QRectF WsRectShrinkToFit(const QRectF& rect, const QRectF& bounds)
{
    return bounds.contains(rect) ? rect : WsRectScaleToFit(rect, bounds);
}

QRectF WsRectFitAboutCenterWithScale(const QRectF& rect, const QRectF& bounds, double* factor)
{
    const auto center = rect.center();
    // The nearer edge limits the growth, as both halves grow alike. The centre has to lie inside
    // the bounds, or the room and the scale turn negative.
    const double roomX = std::min(center.x() - bounds.x(), bounds.right() - center.x());
    const double roomY = std::min(center.y() - bounds.y(), bounds.bottom() - center.y());
    // A side of zero length gives infinity or no number, and std::fmin() then lets the other axis
    // decide.
    double scale = std::fmin(roomX / (rect.width() / 2), roomY / (rect.height() / 2));
    if (!std::isfinite(scale))
        scale = 1;  // a point has no size to scale
    if (factor)
        *factor = scale;
    return WsRectScaleAboutCenterUniform(rect, scale);
}

QRectF WsRectCenterInRect(const QRectF& rect, const QRectF& bounds)
{
    const auto centered = WsRectAlignInRect(rect, WsPositionCenter, bounds, WsPositionCenter);
    return bounds.contains(centered) ? centered : WsRectFitAboutCenterWithScale(centered, bounds);
}

QSizeF WsSizeWithAspectInside(QSizeF aspectSize, QSizeF bounds)
{
    // Compare products: the rounding error of a ratio could make the result a whole point too small.
    const double wide = aspectSize.width() * bounds.height(), tall = bounds.width() * aspectSize.height();
    if (wide > tall)
        return {bounds.width(), std::floor(tall / aspectSize.width())};
    if (wide < tall)
        return {std::floor(wide / aspectSize.height()), bounds.height()};
    return bounds;
}

QSizeF WsSizeConstrainToMax(QSizeF size, QSizeF maxSize, bool keepAspect)
{
    // Without a width or height there are no proportions to keep, and the division below would be
    // by zero.
    if (!keepAspect || size.isEmpty())
        return size.boundedTo(maxSize);
    // The 1.0 prevents enlarging. 200 by 100 with a maximum of 100 by 80 is scaled by 0.5 to 100
    // by 50.
    return size * std::min({1.0, maxSize.width() / size.width(), maxSize.height() / size.height()});
}

QSizeF WsSizeConstrainToMin(QSizeF size, QSizeF minSize, bool keepAspect)
{
    if (!keepAspect || size.isEmpty())
        return size.expandedTo(minSize);
    // Here the 1.0 prevents shrinking, and the larger factor wins so that both sides reach their
    // minimum: 20 by 10 with 30 by 30 becomes 60 by 30.
    return size * std::max({1.0, minSize.width() / size.width(), minSize.height() / size.height()});
}

QSizeF WsSizeConstrainToMaxDimension(QSizeF size, double max, bool keepAspect)
{
    return WsSizeConstrainToMax(size, {max, max}, keepAspect);
}

QSizeF WsSizeConstrainToMinDimension(QSizeF size, double min, bool keepAspect)
{
    return WsSizeConstrainToMin(size, {min, min}, keepAspect);
}

QSizeF WsSizeForRotation(QSizeF size, int degrees) { return degrees % 180 == 0 ? size : size.transposed(); }

// ---- Mapping and turning -------------------------------------------------------------------------------------------

QRectF WsRectApplyTransform(const QRectF& rect, const QTransform& transform)
{
    // Only two opposite corners are mapped and the result is not normalized: a quarter turn of 2
    // by 1 at the origin gives a width of -1. WsRectTransformedBounds() encloses all four corners
    // instead.
    return {transform.map(rect.topLeft()), transform.map(farCorner(rect))};
}

QPointF WsPointMapBetweenRects(QPointF point, const QRectF& from, const QRectF& to)
{
    return from.width() == 0 || from.height() == 0 ? point : WsPointMapBetweenRectsUnchecked(point, from, to);
}

QPointF WsPointMapBetweenRectsUnchecked(QPointF point, const QRectF& from, const QRectF& to)
{
    // `from` must have a width and a height, since both are divisors here.
    return {to.x() + (point.x() - from.x()) / from.width() * to.width(),
        to.y() + (point.y() - from.y()) / from.height() * to.height()};
}

QPointF WsPointMapBetweenRectsOriented(QPointF point, const QRectF& from, const QRectF& to)
{
    // A square counts as not wide. If `from` is empty the point comes back as it was, without
    // swapped axes.
    if (from.width() == 0 || from.height() == 0 || WsRectIsLandscape(from) == WsRectIsLandscape(to))
        return WsPointMapBetweenRects(point, from, to);
    // Swapping the axes of both the point and `from` keeps the relative place: (150, 20) in 200 by
    // 100 becomes (20, 150) in 100 by 200, which is (10, 75) in 50 by 100.
    return WsPointMapBetweenRects(point.transposed(), {from.topLeft().transposed(), from.size().transposed()}, to);
}

QRectF WsRectMapBetweenRects(const QRectF& rect, const QRectF& from, const QRectF& to)
{
    return WsRectMapBetweenRectsOriented(rect, from, to, true);
}

QRectF WsRectMapBetweenRectsOriented(const QRectF& rect, const QRectF& from, const QRectF& to, bool plain)
{
    const auto map = plain ? WsPointMapBetweenRects : WsPointMapBetweenRectsOriented;
    return {map(rect.topLeft(), from, to), map(farCorner(rect), from, to)};
}

QTransform WsTransformMappingRect(const QRectF& from, const QRectF& to)
{
    const double sx = to.width() / from.width(), sy = to.height() / from.height();
    // The offset makes up for scaling the origin: from x 10, width 20 to x 100, width 40 the scale
    // is 2 and the offset 80, so 10 goes to 100 and 30 to 140. `from` must not be empty.
    return {sx, 0, 0, sy, to.x() - sx * from.x(), to.y() - sy * from.y()};
}

QTransform WsRotationAboutRectCenter(const QRectF& rect, double degrees)
{
    const auto center = rect.center();
    // Qt applies the step that is added last first: the centre goes to the origin, the turn
    // follows, and then the centre goes back.
    return QTransform::fromTranslate(center.x(), center.y()).rotate(degrees).translate(-center.x(), -center.y());
}

QTransform WsRotationAboutSizeCenter(QSizeF size, double degrees)
{
    return WsRotationAboutRectCenter({QPointF(), size}, degrees);
}

QTransform WsQuarterTurnTransform(QSizeF size, int degrees)
{
    if (degrees < 0)
        degrees += 360;
    if (degrees < 0 || degrees > 270 || degrees % 90 != 0)
        return {};
    // The offset is where the turned origin has to land: for 200 by 100 at 90 degrees it is (100,
    // 0). The call also turns `size`, which is only this function's copy.
    const auto offset = WsPointRotateQuarterTurns({}, size, degrees / 90);
    return QTransform::fromTranslate(offset.x(), offset.y()).rotate(degrees);
}

QPointF WsPointRotateQuarterTurns(QPointF point, QSizeF& box, int turns)
{
    // The mask also brings negative turns into range, as -1 becomes 3.
    for (int turn = 0; turn < (turns & 3); ++turn) {
        point = {box.height() - point.y(), point.x()};
        // The next turn needs the height of the turned box. In 200 by 100, (150, 20) becomes (80,
        // 150) in 100 by 200, then (50, 80) in 200 by 100.
        box.transpose();
    }
    return point;
}

WsCorners WsRectTransformCorners(const QRectF& rect, const QTransform* transform)
{
    WsCorners corners {rect.topLeft(), rect.topRight(), rect.bottomRight(), rect.bottomLeft()};
    if (!transform)
        return corners;
    for (auto& corner : corners) {
        const auto mapped = transform->map(corner);
        corner = {std::nearbyint(mapped.x()), std::nearbyint(mapped.y())};
    }
    // Brings the lowest corner to the front; among equally low ones the first stays. The swaps can
    // break the order around the outline, which the next loop restores.
    for (auto& corner : corners) {
        if (corner.y() < corners[0].y())
            std::swap(corner, corners[0]);
    }
    // Puts next to each corner the one from which all later ones lie counter-clockwise. 4 by 2
    // turned by -90 degrees arrives as (0, -4), (0, 0), (2, -4), (2, 0) and leaves as (0, -4), (2,
    // -4), (2, 0), (0, 0).
    for (size_t i = 0; i < 2; ++i) {
        for (size_t k = i + 2; k < corners.size(); ++k) {
            const double area = 0.5 * cross(corners[i + 1] - corners[i], corners[k] - corners[i]);
            if (area < 1)  // not counter-clockwise
                std::swap(corners[i + 1], corners[k]);
        }
    }
    return corners;
}

QRectF WsRectTransformedBounds(const QRectF& rect, const QTransform* transform)
{
    // With a transform the edges are whole numbers, because the corners have been rounded; the
    // bounds can therefore be slightly smaller than the exact shape.
    return WsRectBoundingFourPoints(WsRectTransformCorners(rect, transform));
}

double WsPointAngle(QPointF vector)
{
    if (vector.isNull())
        return 0;
    const double angle = std::atan2(vector.y(), vector.x());
    // atan2() gives -pi to pi, so the lower half is moved up by a full turn: (1, -1) becomes 5.5
    // instead of -0.79.
    return angle < 0 && vector.x() != 0 ? angle + 2 * std::numbers::pi : angle;
}

QPointF WsPointMoveAway(QPointF point, QPointF from, QSizeF distance)
{
    // On an axis where both points are equal, the point moves in the positive direction: (5, 2)
    // away from (5, 5) by 3 and 3 goes to (8, -1).
    return point
        + QPointF(point.x() < from.x() ? -distance.width() : distance.width(),
            point.y() < from.y() ? -distance.height() : distance.height());
}

void WsLogRect(const QString& label, const QRectF& rect)
{
    // The label is joined on afterwards, so a percent sign in it is not read as a format.
    const auto numbers =
        QString::asprintf("{ ( %f , %f ) , ( %f , %f ) }", rect.x(), rect.y(), rect.width(), rect.height());
    logText((label + ' ' + numbers).toStdString());
}
