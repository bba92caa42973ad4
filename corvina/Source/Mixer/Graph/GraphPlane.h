// The position of a transform graph's square in a view, and how the graph is drawn there. y grows upwards, so the
// painter must be flipped before drawing. Thread-safe.
#pragma once

#include <QPainterPath>
#include <QRectF>

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "platform/model/application/Picture.h"

struct GraphPlane {
    QRectF rect;

    // Convert inputs and outputs, from 0 to 1, to the centres of pixels.
    double translateXValue(double x) const;
    double translateYValue(double y) const;
    QPointF translateValue(double x, double y) const { return {translateXValue(x), translateYValue(y)}; }
    // Convert back, without rounding.
    double translateXPoint(double x) const { return rect.width() > 0 ? (x - rect.x()) / rect.width() : 0; }
    double translateYPoint(double y) const { return rect.height() > 0 ? (y - rect.y()) / rect.height() : 0; }

    // The area below the graph, which is extended horizontally to both edges.
    QPainterPath areaBelow(const TransformGraph& graph) const;
    void drawBackground(QPainter& painter) const;
};

// A small picture of the graph for a button or a list. Use the dark form for graphs that change anything.
Picture graphThumbnail(const TransformGraph& graph, const QSize& size, bool isDark);

// Draws a frame along the inner edge, one unit wide.
void frameRect(QPainter& painter, const QRectF& rect, const QColor& color);
