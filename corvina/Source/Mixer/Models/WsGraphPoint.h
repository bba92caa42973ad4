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

    // Kept by the editor: where it last drew the point, the control point, and the knob to grab. They are copied with
    // the point, but neither compared nor archived.
    QPointF currentPoint {};
    QPointF currentControlPoint {};
    QRectF currentRect {};
    bool isSelected = false;

    friend bool operator==(const WsGraphPoint& a, const WsGraphPoint& b)
    {
        return a.x == b.x && a.y == b.y && a.isCurve == b.isCurve && a.cpx == b.cpx && a.cpy == b.cpy;
    }

    QString description() const;
    void debugPrint() const;
    // The user's setting "Graph Debug", as it was when it was first asked for.
    static bool isGraphDebugOn();

    void encodeWithCoder(Coder& coder) const;
    void initWithCoder(Coder& coder);
};
