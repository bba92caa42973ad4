/*
 * Draws pictures into rectangles: stretched, aligned, tiled or in three segments. The point and
 * aligned forms first work out a rectangle and then share drawInRect, which ends in drawPart,
 * where empty areas are skipped. Tiling hands its pieces straight to the picture, at the painter's
 * own opacity. Nothing is kept between calls.
 */
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

namespace {

void drawPart(QPainter& painter, const Picture& image, const QRectF& rect, const QRectF& source, double opacity)
{
    if (rect.isEmpty() || source.isEmpty())
        return;
    // The opacity multiplies the painter's own, so 0.5 on a painter at 0.5 draws at 0.25. The old
    // value is put back for whatever the caller draws next.
    const auto before = painter.opacity();
    painter.setOpacity(before * opacity);
    image.draw(painter, rect, source);
    painter.setOpacity(before);
}

// Both orientations answer in the order first, middle, last, so that targets and sources can be
// paired by index. A horizontal rectangle from 0 to 100 with a first of 10 and a last of 5 gives 0
// to 10, 10 to 95 and 95 to 100.
std::array<QRectF, 3> segmentsOf(const QRectF& rect, const WsImageSegments& segments)
{
    const auto [first, last, orientation] = segments;
    if (orientation == Qt::Horizontal) {
        return {QRectF(rect.left(), rect.top(), first, rect.height()), rect.adjusted(first, 0, -last, 0),
            QRectF(rect.right() - last, rect.top(), last, rect.height())};
    }
    return {QRectF(rect.left(), rect.bottom() - first, rect.width(), first), rect.adjusted(0, last, 0, -first),
        QRectF(rect.left(), rect.top(), rect.width(), last)};
}

}  // namespace

void drawInRect(QPainter& painter, const Picture& image, const QRectF& rect, double opacity)
{
    drawPart(painter, image, rect, {QPointF(), image.size()}, opacity);
}

void drawAtPoint(QPainter& painter, const Picture& image, QPointF point, double opacity)
{
    drawInRect(painter, image, {point, image.size()}, opacity);
}

void drawInRectAligned(
    QPainter& painter, const Picture& image, const QRectF& rect, WsRectPosition aligned, double opacity)
{
    drawInRect(painter, image, drawingRectAligned(image, rect, aligned), opacity);
}

QRectF drawingRectAligned(const Picture& image, const QRectF& rect, WsRectPosition aligned)
{
    // Both rectangles are flipped before they are aligned, and the result is flipped back; the
    // three flips belong together.
    const auto upwards = [](const QRectF& area) { return WsRectFlipped(area, 0); };
    return upwards(WsRectAlignInRect(upwards({QPointF(), image.size()}), aligned, upwards(rect), aligned));
}

void tileInRect(QPainter& painter, const Picture& image, const QRectF& rect)
{
    const QSizeF tile = image.size();
    // A tile without width or height would never advance the loops, and an infinite rectangle
    // would never be filled.
    if (tile.isEmpty() || !qIsFinite(rect.width()) || !qIsFinite(rect.height()))
        return;
    for (double up = 0; up < rect.height(); up += tile.height()) {
        const double height = std::min(tile.height(), rect.height() - up);
        for (double across = 0; across < rect.width(); across += tile.width()) {
            const double width = std::min(tile.width(), rect.width() - across);
            // A cut row keeps the lower part of the picture: with tiles 10 high in a rectangle 25
            // high, the third row is 5 high and reads the picture from y 5.
            image.draw(painter, {rect.left() + across, rect.bottom() - up - height, width, height},
                {0, tile.height() - height, width, height});
        }
    }
}

void drawLeftMiddleRight(
    QPainter& painter, const Picture& left, const Picture& middle, const Picture& right, const QRectF& frame, bool tile)
{
    const double leftWidth = left ? left.size().width() : 0, rightWidth = right ? right.size().width() : 0;
    // Caps that are together wider than the frame make this width negative, and then neither
    // branch draws a middle.
    const QRectF between(
        frame.left() + leftWidth, frame.top(), frame.width() - leftWidth - rightWidth, middle.size().height());
    drawInRectAligned(painter, left, frame, WsPositionTopLeft);
    tile ? tileInRect(painter, middle, between) : drawInRect(painter, middle, between);
    drawInRectAligned(painter, right, frame, WsPositionTopRight);
}

void drawThreeSegmentsInRect(QPainter& painter, const Picture& image, const QRectF& rect,
    const WsImageSegments& segments, QRectF source, double opacity)
{
    if (source.width() <= 0)
        source.setSize(image.size());
    const auto targets = segmentsOf(rect, segments), sources = segmentsOf(source, segments);
    // Between two pixels, both edges would be translucent, and a line would be seen there.
    const auto toPixels = painter.deviceTransform(), fromPixels = toPixels.inverted();
    // Corners are rounded, not sizes, so neighbours agree on their common edge. At a scale of 1.5,
    // an edge at 7 falls on pixel 10.5; both segments take 11, which maps back to about 7.33.
    const auto rounded = [](QPointF corner) { return QPointF(std::round(corner.x()), std::round(corner.y())); };
    for (size_t i = 0; i < targets.size(); ++i) {
        const auto pixels = toPixels.mapRect(targets[i]);
        const QRectF whole(rounded(pixels.topLeft()), rounded(pixels.bottomRight()));
        drawPart(painter, image, fromPixels.mapRect(whole), sources[i], opacity);
    }
}

Picture scaledCopyWithSize(const Picture& image, QSize size, Qt::TransformationMode interpolation)
{
    return Picture::drawn(size, [=](QPainter& painter) {
        // Asks for an image that suits the final pixels: a picture 16 wide, drawn 32 wide on a
        // painter that scales by 2, is requested at 4. The 1 prevents a division by zero.
        const double enlargement = double(size.width()) / std::max(image.size().width(), 1);
        painter.setRenderHint(QPainter::SmoothPixmapTransform, interpolation == Qt::SmoothTransformation);
        painter.drawImage(QRect(QPoint(), size), image.image(enlargement * painter.deviceTransform().m11()));
    });
}
