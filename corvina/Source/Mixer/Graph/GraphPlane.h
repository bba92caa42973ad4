// Where the square of a transform graph lies in a view, and how its graph is drawn there. In these coordinates y grows
// upwards; whoever draws has turned the painter. From any thread.
#pragma once

#include <QPainterPath>
#include <QRectF>

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "platform/ui/Picture.h"

struct GraphPlane {
    QRectF rect;

    // Between inputs and outputs, from 0 to 1, and the centres of pixels.
    double translateXValue(double x) const;
    double translateYValue(double y) const;
    QPointF translateValue(double x, double y) const { return {translateXValue(x), translateYValue(y)}; }
    // Back, without rounding.
    double translateXPoint(double x) const { return rect.width() > 0 ? (x - rect.x()) / rect.width() : 0; }
    double translateYPoint(double y) const { return rect.height() > 0 ? (y - rect.y()) / rect.height() : 0; }

    // All that lies below the graph, which goes on level to both edges.
    QPainterPath areaBelow(const TransformGraph& graph) const;
    void drawBackground(QPainter& painter) const;
};

// A small picture of the graph for a button or a list. A dark one stands out, as the sign of a graph that does
// something.
Picture graphThumbnail(const TransformGraph& graph, const QSize& size, bool isDark);

// Along the inner edge, one unit wide.
void frameRect(QPainter& painter, const QRectF& rect, const QColor& color);
