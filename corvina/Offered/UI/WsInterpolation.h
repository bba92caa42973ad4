// Points and rectangles on their way from one place to another, at the time `t` from 0 to 1. From any thread.
#pragma once

#include <QPointF>
#include <QRectF>

// At constant speed. Times outside 0 to 1 give the nearer end.
QPointF WsPointInterpolate(QPointF a, QPointF b, double t);
QRectF WsRectInterpolate(const QRectF& from, const QRectF& to, double t);

// Slow at both ends. Times outside 0 to 1 swing back.
QPointF WsPointEaseInterpolate(QPointF a, QPointF b, double t);
QRectF WsRectEaseInterpolate(const QRectF& from, const QRectF& to, double t);

// The same in an arc that is `amplitude` high: along y, or along x when the way itself is vertical.
QPointF WsPointEaseHop(QPointF a, QPointF b, double t, double amplitude);
QRectF WsRectEaseHop(const QRectF& from, const QRectF& to, double t, double amplitude);

// Both coordinates are at least `low` and below `high`.
QPointF WsRandomPoint(double low, double high);
// Anywhere within the bounds; a size that is too large covers them.
QRectF WsRectRandomPlacement(QSizeF size, const QRectF& bounds);
