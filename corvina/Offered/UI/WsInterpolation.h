// Positions of points and rectangles that move from one place to another. `t` is the time from 0 to 1. Thread-safe.
#pragma once

#include <QPointF>
#include <QRectF>

// Linear. Times outside 0 to 1 are clamped.
QPointF WsPointInterpolate(QPointF a, QPointF b, double t);
QRectF WsRectInterpolate(const QRectF& from, const QRectF& to, double t);

// Slower at both ends. Times outside 0 to 1 move back, as on a pendulum.
QPointF WsPointEaseInterpolate(QPointF a, QPointF b, double t);
QRectF WsRectEaseInterpolate(const QRectF& from, const QRectF& to, double t);

// The same on an arc with the height `amplitude`, which is added to y or, if the movement is vertical, to x.
QPointF WsPointEaseHop(QPointF a, QPointF b, double t, double amplitude);
QRectF WsRectEaseHop(const QRectF& from, const QRectF& to, double t, double amplitude);

// A random point. Both coordinates are at least `low` and below `high`.
QPointF WsRandomPoint(double low, double high);
// A rectangle at a random place within the bounds; it covers them if the size is too large.
QRectF WsRectRandomPlacement(QSizeF size, const QRectF& bounds);
