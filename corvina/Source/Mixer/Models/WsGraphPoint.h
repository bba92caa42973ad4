// A point of a transform graph.
#pragma once

#include <QPointF>
#include <QRectF>
#include <QString>

class Coder;

struct WsGraphPoint {
    double x = 0;           // input, from 0 to 1
    double y = 0;           // output, from 0 to 1
    // Whether the segment that ends here is a quadratic curve, and its control point.
    bool isCurve = false;
    double cpx = 0;
    double cpy = 0;

    // For the editor: the last drawn positions of the point, of its control point, and of the handle. Copied with the
    // point, but neither compared nor archived.
    QPointF currentPoint {};
    QPointF currentControlPoint {};
    QRectF currentRect {};
    bool isSelected = false;

    friend bool operator==(const WsGraphPoint& a, const WsGraphPoint& b)
    {
        return a.x == b.x && a.y == b.y && a.isCurve == b.isCurve && a.cpx == b.cpx && a.cpy == b.cpy;
    }

    QString description() const;
    // The user's setting "Graph Debug", read only once.
    static bool isGraphDebugOn();

    void encodeWithCoder(Coder& coder) const;
    void initWithCoder(Coder& coder);
};
