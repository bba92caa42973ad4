// The parts of the view in which the mouse pointer shows what a drag would do to the layout.
#pragma once

#include <QList>
#include <QMap>
#include <QRectF>

// Where rectangles overlap, a handle wins over a shelf's regions, and "Move" over "Rotate".
enum class WsTrackingKey {
    Move,
    Rotate,
    ResizeBottomLeft,
    ResizeTopRight,
    ResizeTopLeft,
    ResizeBottomRight,
    ResizeLeft,
    ResizeRight,
    ResizeTop,
    ResizeBottom,
    ResizeMid,
};

// In pixels from the view's lower left corner.
using WsTrackingRects = QMap<WsTrackingKey, QList<QRectF>>;
