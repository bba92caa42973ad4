/*
 * Computes positions in layers: the eased functions bend the time and pass it to the linear ones,
 * and the hops add a sideways offset to the eased result. Rectangles are interpolated by their
 * corners, so their size changes along with their place.
 */
#include "corvina/Offered/UI/WsInterpolation.h"

#include <QRandomGenerator>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "corvina/Source/UI/Drawing/WsGeometry.h"

namespace {

// Half a cosine wave: 0.25 gives about 0.15, and 0.5 gives 0.5. A time of 1.5 also gives 0.5, on
// the way back.
double eased(double t) { return (1 - std::cos(std::numbers::pi * t)) / 2; }

QPointF hop(bool isWayVertical, double t, double amplitude)
{
    // Zero at both ends and equal to the amplitude at 0.5.
    const double height = std::sin(std::numbers::pi * t) * amplitude;
    return isWayVertical ? QPointF(height, 0) : QPointF(0, height);
}

double randomFraction() { return QRandomGenerator::global()->generateDouble(); }

}  // namespace

QPointF WsPointInterpolate(QPointF a, QPointF b, double t) { return a + (t > 0 ? std::min(t, 1.0) : 0) * (b - a); }

QRectF WsRectInterpolate(const QRectF& from, const QRectF& to, double t)
{
    return {WsPointInterpolate(from.topLeft(), to.topLeft(), t),
        WsPointInterpolate(from.bottomRight(), to.bottomRight(), t)};
}

QPointF WsPointEaseInterpolate(QPointF a, QPointF b, double t) { return WsPointInterpolate(a, b, eased(t)); }

QRectF WsRectEaseInterpolate(const QRectF& from, const QRectF& to, double t)
{
    return WsRectInterpolate(from, to, eased(t));
}

QPointF WsPointEaseHop(QPointF a, QPointF b, double t, double amplitude)
{
    return WsPointEaseInterpolate(a, b, t) + hop(a.x() == b.x(), t, amplitude);
}

QRectF WsRectEaseHop(const QRectF& from, const QRectF& to, double t, double amplitude)
{
    // Whole numbers are compared, so centres at 100.2 and 100.8 still count as a vertical way.
    const bool isWayVertical = std::floor(from.center().x()) == std::floor(to.center().x());
    return WsRectEaseInterpolate(from, to, t).translated(hop(isWayVertical, t, amplitude));
}

QPointF WsRandomPoint(double low, double high)
{
    return {low + randomFraction() * (high - low), low + randomFraction() * (high - low)};
}

QRectF WsRectRandomPlacement(QSizeF size, const QRectF& bounds)
{
    // Negative where the size exceeds the bounds.
    const auto room = bounds.size() - size;
    const QPointF offset(randomFraction() * room.width(), randomFraction() * room.height());
    return WsRectMoveInside({bounds.topLeft() + offset, size}, bounds);
}
