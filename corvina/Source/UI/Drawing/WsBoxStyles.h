// Gradients that fill shapes, and the two boxes that frame a pane. From any thread.
#pragma once

#include <QColor>
#include <QPainterPath>

class QPainter;

QPainterPath roundedRectPath(const QRectF& rect, double radius);

// Angles are in degrees and in the painter's coordinates: 0 runs from left to right, 90 from top to bottom, 270 from
// bottom to top.
void drawGradientWithStartColor(
    QPainter& painter, const QPainterPath& path, const QColor& start, const QColor& end, double angle);
// From top to bottom, with a hard step from `middle1` to `middle2` halfway.
void drawGlassGradientWithStartColor(QPainter& painter, const QPainterPath& path, const QColor& start,
    const QColor& middle1, const QColor& middle2, const QColor& end);

// ---- Offered: Corvina does not call these ----

// A light grey box with rounded corners; the selected one has a darker rim. Both leave out the rectangle's lowest row,
// where the plain one draws a line. Nothing is drawn if the rectangle is too small.
void drawBoxStyleInRect(QPainter& painter, const QRectF& rect);
void drawSelectedBoxStyleInRect(QPainter& painter, const QRectF& rect);
