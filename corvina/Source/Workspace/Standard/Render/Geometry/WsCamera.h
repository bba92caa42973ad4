// The camera through which the stage is seen. Its plane spans twice the GL view size at z = 0, with the origin in the
// lower left corner; the eye is `depth` in front of its middle.
#pragma once

#include <QRectF>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

struct WsCamera {
    QSizeF glViewSize;
    float depth = 0;

    // The model-view matrix of the stage's plane.
    WsMatrix displayMatrix() const
    {
        return WsMatrix::translation(-float(glViewSize.width()), -float(glViewSize.height()), -depth);
    }
    // Shows a part of the stage, given in fractions from its lower left corner.
    WsMatrix projection(const QRectF& part = {0, 0, 1, 1}) const
    {
        const auto x = [&](qreal fraction) { return float(glViewSize.width() * (fraction - 0.5)); };
        const auto y = [&](qreal fraction) { return float(glViewSize.height() * (fraction - 0.5)); };
        return WsMatrix::frustum(
            x(part.x()), x(part.x() + part.width()), y(part.y()), y(part.y() + part.height()), depth / 2, depth * 2);
    }
};
