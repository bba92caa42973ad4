/*
 * Finds the handle under a point and computes the rectangle that results from dragging it. Hit
 * tests build the zone of one handle after another from the outer bounds and stop at the first
 * that contains the point. Resizing first moves the dragged edges freely, then corrects the size
 * to the aspect ratio and puts the rectangle back against the part that must not move. The
 * remaining functions fit sizes and vectors to a ratio or name it.
 */
#include "corvina/Offered/UI/WsRectHandles.h"

#include <algorithm>
#include <cmath>

namespace {

// Indexed by WsRectHandle, so the order must match that enum. WsHandleBody maps to the center.
constexpr std::array positionsOfHandles {WsPositionNone, WsPositionTopLeft, WsPositionTopRight, WsPositionBottomLeft,
    WsPositionBottomRight, WsPositionLeft, WsPositionTop, WsPositionRight, WsPositionBottom, WsPositionCenter};

QRectF grown(const QRectF& rect, double margin) { return rect.adjusted(-margin, -margin, margin, margin); }

// The side that the other one asks for; each keeps its sign.
double heightForWidth(QSizeF size, double aspect)
{
    return std::floor(std::abs(size.width()) * (size.height() < 0 ? -1 : 1) / aspect);
}

double widthForHeight(QSizeF size, double aspect)
{
    return std::floor(aspect * std::abs(size.height()) * (size.width() < 0 ? -1 : 1));
}

// The larger of the two sizes that have the aspect and one of the sides.
QSizeF grownToAspect(QSizeF size, double aspect)
{
    // For 200 x 50 and an aspect of 2, the candidates are 200 x 100 and 100 x 50; the first has
    // the larger area and wins.
    const double height = heightForWidth(size, aspect), width = widthForHeight(size, aspect);
    return std::abs(height * size.width()) > std::abs(width * size.height()) ? QSizeF(size.width(), height)
                                                                             : QSizeF(width, size.height());
}

// Moves only the edges that belong to the position. setX() and setY() keep the opposite edge in
// place and change the size, while setWidth() and setHeight() keep the origin. As y grows upwards,
// setY() moves the bottom edge.
QRectF dragged(QRectF rect, WsRectPosition position, QPointF point)
{
    if (position == WsPositionTopLeft || position == WsPositionLeft || position == WsPositionBottomLeft)
        rect.setX(point.x());
    if (position == WsPositionTopRight || position == WsPositionRight || position == WsPositionBottomRight)
        rect.setWidth(point.x() - rect.x());
    if (position >= WsPositionTopLeft && position <= WsPositionTopRight)
        rect.setHeight(point.y() - rect.y());
    if (position >= WsPositionBottomLeft && position <= WsPositionBottomRight)
        rect.setY(point.y());
    return rect;
}

}  // namespace

WsRectPosition WsPositionFromHandle(WsRectHandle handle)
{
    return handle < positionsOfHandles.size() ? positionsOfHandles[handle] : WsPositionNone;
}

WsRectHandle WsHandleFromPosition(WsRectPosition position)
{
    const auto found = std::ranges::find(positionsOfHandles, position);
    return found == positionsOfHandles.end() ? WsHandleNone : WsRectHandle(found - positionsOfHandles.begin());
}

QRectF WsRectHandleBounds(bool inside, double handleSize, const QRectF& rect)
{
    return inside ? rect : grown(rect, std::floor(handleSize / 3));
}

QRectF WsRectHandleZone(WsRectHandle handle, bool inside, double handleSize, const QRectF& rect)
{
    const auto position = WsPositionFromHandle(handle);
    if (position == WsPositionNone)
        return {};
    const auto outer = WsRectHandleBounds(inside, handleSize, rect);
    const auto inner = grown(outer, -handleSize);
    // Relies on the positions counting from 1, row by row, three to a row. Corners are squares,
    // edges stretch between them and the center fills the rest: for 100 x 60 with handles of 9
    // that are not inside, the outer bounds are 106 x 66 and the left zone is 9 x 48.
    const bool isMiddleColumn = (position - 1) % 3 == 1, isMiddleRow = (position - 1) / 3 == 1;
    const QRectF zone(0, 0, isMiddleColumn ? inner.width() : handleSize, isMiddleRow ? inner.height() : handleSize);
    return WsRectAlignInRect(zone, position, outer, position);
}

WsRectHandle WsRectHandleAtPoint(QPointF point, bool inside, double handleSize, const QRectF& rect)
{
    for (unsigned handle = WsHandleTopLeft; handle <= WsHandleBody; ++handle) {
        if (WsPointInRect(point, WsRectHandleZone(WsRectHandle(handle), inside, handleSize, rect)))
            return WsRectHandle(handle);
    }
    return WsHandleNone;
}

WsRectPosition WsRectPositionAtPoint(QPointF point, QSizeF squareSize, const QRectF& rect)
{
    const QRectF square(QPointF(), squareSize);
    for (unsigned position = WsPositionTopLeft; position <= WsPositionBottomRight; ++position) {
        if (WsPointInRect(point, WsRectAlignInRect(square, WsPositionCenter, rect, WsRectPosition(position))))
            return WsRectPosition(position);
    }
    return WsPositionNone;
}

WsSideEdge WsRectHitTestSideEdges(QPointF point, double fraction, const QRectF& rect)
{
    // For a width of 200 and a fraction of 0.1, points less than 20 from an edge count. If both
    // edges are near, the left one wins; an empty width matches neither.
    const auto isNear = [&](double edge) { return std::abs(point.x() - edge) < fraction * rect.width(); };
    return isNear(rect.left()) ? WsSideEdge::Left : isNear(rect.right()) ? WsSideEdge::Right : WsSideEdge::None;
}

QRectF WsRectResizeByHandle(const QRectF& rect, WsRectPosition position, QPointF point, double aspect)
{
    auto result = dragged(rect, position, point);
    // Written as a negation so that NaN also means a free resize.
    if (!(aspect > 0))
        return result;
    const auto asked = result.size();
    result.setSize(grownToAspect(asked, aspect));
    switch (position) {
    case WsPositionTop:
    case WsPositionBottom:
        // Growing to the aspect would undo a drag that makes the rectangle smaller. With 100 x 50,
        // an aspect of 2 and the top dragged to 40, it gives 100 x 50 again; following the height
        // gives 80 x 40, which is then moved by 10 to stay centered.
        if (asked.height() < rect.height())
            result.setSize({widthForHeight(asked, aspect), asked.height()});
        return result.translated((rect.width() - result.width()) * 0.5, 0);
    case WsPositionLeft:
    case WsPositionRight:
        if (asked.width() < rect.width())
            result.setSize({asked.width(), heightForWidth(asked, aspect)});
        return result.translated(0, (rect.height() - result.height()) * 0.5);
    // setSize() keeps the origin, so these corners need aligning to hold their opposite corner.
    // The top right one does not, as its opposite corner is the origin.
    case WsPositionTopLeft:
    case WsPositionBottomLeft:
    case WsPositionBottomRight:
        return WsRectAlignInRect(result, WsPositionOpposite(position), rect, WsPositionOpposite(position));
    default: return result;
    }
}

QRectF WsRectResizeToPoint(const QRectF& rect, QPointF point, double aspect)
{
    return WsRectResizeByHandle(rect, WsPositionTopRight, point, aspect);
}

QSizeF WsSizeFitToAspect(double aspect, QSizeF size)
{
    // 200 x 100 becomes 100 x 100 for an aspect of 1. A size of 0 x 0 gives NaN, fails both
    // comparisons and is returned unchanged.
    const double ratio = size.width() / size.height();
    if (ratio < aspect)
        return {size.width(), size.width() / aspect};
    if (ratio > aspect)
        return {aspect * size.height(), size.height()};
    return size;
}

QSizeF WsSizeFitToAspectFloor(double aspect, QSizeF size)
{
    const auto fitted = WsSizeFitToAspect(aspect, size);
    // Rounds only the side that was reduced: 100.5 x 80 with an aspect of 2 becomes 100.5 x 50,
    // not 100 x 50.
    const auto floored = [](double side, double before) { return side == before ? side : std::floor(side); };
    return {floored(fitted.width(), size.width()), floored(fitted.height(), size.height())};
}

QPointF WsPointProjectOnAspect(QPointF vector, double aspect)
{
    const QPointF diagonal(aspect, 1);
    // The vector (3, 1) with an aspect of 2 gives (2, 1) * 7 / 5 = (2.8, 1.4).
    return diagonal * QPointF::dotProduct(vector, diagonal) / QPointF::dotProduct(diagonal, diagonal);
}

WsAspectRatio WsAspectRatioComponents(double ratio)
{
    // The limit keeps the conversion to int in range for huge ratios; fmin() also turns NaN into
    // the limit.
    const auto inHundredths = [](double value) { return WsAspectRatio {100, int(std::fmin(value * 100, 1e9))}; };
    if (!(ratio > 0))
        return inHundredths(std::abs(ratio));
    const double longer = ratio >= 1 ? ratio : 1 / ratio;
    constexpr WsAspectRatio named[] {{1, 1}, {4, 3}, {5, 4}, {7, 5}, {3, 2}, {16, 9}, {11, 8}};
    for (const auto name : named) {
        // The names have the longer side first, so 0.75 is looked up as 1.33, found as 4:3 and
        // returned as 3:4. Without a match, 2.5 and 0.4 both give 100:250.
        if (std::abs(longer - double(name.first) / name.second) < 0.01)
            return ratio >= 1 ? name : WsAspectRatio {name.second, name.first};
    }
    return inHundredths(longer);
}
