/*
 * Fills paths with linear gradients and builds two grey boxes from such fills. The public
 * functions hand colour stops and an angle to fill(), which lays the gradient across the path's
 * bounds; drawBox() calls it up to three times, one rounded rectangle on top of the other. Nothing
 * is kept between calls, and each fill puts the painter's state back.
 */
#include "corvina/Source/UI/Drawing/WsBoxStyles.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

namespace {

constexpr double boxRadius = 5;
constexpr double gradientEdge = 5;
// Qt keeps only one of two stops at the same place.
constexpr double hair = 1e-4;

QColor grey(int level) { return {level, level, level}; }

// The gradient's ends pass through the farthest corners of the path's bounds.
void fill(QPainter& painter, const QPainterPath& path, const QGradientStops& stops, double angle)
{
    const auto bounds = path.boundingRect();
    const QPointF direction(std::cos(qDegreesToRadians(angle)), std::sin(qDegreesToRadians(angle)));
    // Half the length of the bounds as seen along the direction: 100 by 50 at 45 degrees gives
    // (70.7 + 35.4) / 2 = 53.
    const double reach = (std::abs(direction.x()) * bounds.width() + std::abs(direction.y()) * bounds.height()) / 2;
    QLinearGradient gradient(bounds.center() - reach * direction, bounds.center() + reach * direction);
    gradient.setStops(stops);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(path, gradient);
    painter.restore();
}

// `edgeHeight` is the height of which the gradients' edges are a fraction.
void drawBox(QPainter& painter, const QRectF& rect, double edgeHeight, int rimBottom, int rim)
{
    constexpr double upwards = 270;
    // A height of 20 gives 0.25. A height of 8 would give 0.625, so the limit keeps `edge` below
    // `1 - edge` and the stops in order.
    const double edge = std::min(gradientEdge / edgeHeight, 0.5 - hair);  // in low boxes the two edges meet
    const auto layer = [&](double inset, const QGradientStops& stops) {
        const auto area = rect.adjusted(inset, inset, -inset, -inset - 1);
        if (!area.isEmpty())
            fill(painter, roundedRectPath(area, boxRadius), stops, upwards);
    };
    // Each layer leaves a rim one unit wide of the layer before it, so the order matters. At 270
    // degrees stop 0 lies at the lower edge.
    layer(0, {{0, grey(rimBottom)}, {edge, grey(rim)}, {1, grey(rim)}});
    layer(1, {{0, grey(197)}, {edge, grey(200)}, {1 - edge, grey(200)}, {1, grey(250)}});
    layer(2, {{0, grey(191)}});
}

}  // namespace

QPainterPath roundedRectPath(const QRectF& rect, double radius)
{
    QPainterPath path;
    path.addRoundedRect(rect, radius, radius);
    return path;
}

void drawGradientWithStartColor(
    QPainter& painter, const QPainterPath& path, const QColor& start, const QColor& end, double angle)
{
    fill(painter, path, {{0, start}, {1, end}}, angle);
}

void drawGlassGradientWithStartColor(QPainter& painter, const QPainterPath& path, const QColor& start,
    const QColor& middle1, const QColor& middle2, const QColor& end)
{
    fill(painter, path, {{0, start}, {0.5, middle1}, {0.5 + hair, middle2}, {1, end}}, 90);
}

void drawBoxStyleInRect(QPainter& painter, const QRectF& rect)
{
    // Keeps the height that drawBox() divides by above zero.
    if (rect.height() <= 1)
        return;
    drawBox(painter, rect, rect.height() - 1, 114, 144);
    if (rect.width() > 8)
        painter.fillRect(QRectF(rect.left() + 4, rect.bottom() - 1, rect.width() - 8, 1), grey(157));
}

void drawSelectedBoxStyleInRect(QPainter& painter, const QRectF& rect)
{
    drawBox(painter, rect, rect.height(), 100, 83);
}
