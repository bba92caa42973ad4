/*
 * Maps graph coordinates from 0 to 1 onto a rectangle, and builds the fill, background, frame and
 * thumbnail of a graph from that. The lower edge is rect.y() throughout; graphThumbnail flips its
 * painter itself.
 */
#include "corvina/Source/Mixer/Graph/GraphPlane.h"

#include <QPainter>
#include <cmath>

#include "corvina/Source/UI/Drawing/WsThemeColor.h"

// With an x of 10 and a width of 100, 0.25 gives 35 and then 34.5, while 0 gives 9.5.
double GraphPlane::translateXValue(double x) const { return std::ceil(rect.x() + rect.width() * x) - 0.5; }
double GraphPlane::translateYValue(double y) const { return std::ceil(rect.y() + rect.height() * y) - 0.5; }

QPainterPath GraphPlane::areaBelow(const TransformGraph& graph) const
{
    QPainterPath path;
    if (graph.isEmpty())
        return path;
    // Moves from pixel centres to whole units, such as 34.5 to 34, where fills have sharp edges.
    constexpr QPointF toCorner(-0.5, -0.5);
    QPointF last;
    for (qsizetype i = 0; i < graph.size(); ++i) {
        const auto& point = graph[i];
        last = translateValue(point.x, point.y) + toCorner;
        if (i == 0)
            path.moveTo(rect.x(), last.y());
        // No segment leads to the first point, so its curve flag is ignored.
        if (i > 0 && point.isCurve)
            path.quadTo(translateValue(point.cpx, point.cpy), last);
        else
            path.lineTo(last);
    }
    path.lineTo(rect.x() + rect.width(), last.y());
    path.lineTo(rect.x() + rect.width(), rect.y());
    path.lineTo(rect.x(), rect.y());
    path.closeSubpath();
    return path;
}

void GraphPlane::drawBackground(QPainter& painter) const
{
    painter.fillRect(rect, WsThemeColor::graphBackgroundColor());
    // One unit larger on each side, so the frame surrounds the background instead of covering it.
    frameRect(painter, rect.adjusted(-1, -1, 1, 1), WsThemeColor::graphBorderColor());
}

Picture graphThumbnail(const TransformGraph& graph, const QSize& size, bool isDark)
{
    return Picture::drawn(size, [graph, size, isDark](QPainter& painter) {
        painter.setRenderHint(QPainter::Antialiasing);
        // Flips the y axis: at a height of 20, y 0 is drawn at 20 and y 20 at 0.
        painter.translate(0, size.height());
        painter.scale(1, -1);
        const GraphPlane plane {QRectF({}, QSizeF(size))};
        plane.drawBackground(painter);
        painter.fillPath(
            plane.areaBelow(graph), isDark ? WsThemeColor::graphThumbnailFillColor() : WsThemeColor::graphFillColor());
        frameRect(painter, plane.rect, WsThemeColor::graphThumbnailBorderColor());
    });
}

void frameRect(QPainter& painter, const QRectF& rect, const QColor& color)
{
    painter.fillRect(QRectF(rect.x(), rect.y(), rect.width(), 1), color);
    painter.fillRect(QRectF(rect.x(), rect.bottom() - 1, rect.width(), 1), color);
    // The sides leave out the corners, which a translucent colour would otherwise darken twice.
    painter.fillRect(QRectF(rect.x(), rect.y() + 1, 1, rect.height() - 2), color);
    painter.fillRect(QRectF(rect.right() - 1, rect.y() + 1, 1, rect.height() - 2), color);
}
