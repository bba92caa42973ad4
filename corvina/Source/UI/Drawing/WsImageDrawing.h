// Ways to fill a rectangle with a picture. Rectangles are in the painter's coordinates; top and bottom are as the user
// sees them. The painter's composition mode applies. From any thread.
#pragma once

#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "platform/model/application/Picture.h"

// Stretches the whole picture into the rectangle.
void drawInRect(QPainter& painter, const Picture& image, const QRectF& rect, double opacity = 1);
// In its original size, with its top left corner at the point.
void drawAtPoint(QPainter& painter, const Picture& image, QPointF point, double opacity = 1);

// In its original size at that position of the rectangle, even if it is larger.
void drawInRectAligned(
    QPainter& painter, const Picture& image, const QRectF& rect, WsRectPosition aligned, double opacity = 1);
QRectF drawingRectAligned(const Picture& image, const QRectF& rect, WsRectPosition aligned);

// Repeats the picture from the bottom left corner; the last row and column are cut.
void tileInRect(QPainter& painter, const Picture& image, const QRectF& rect);

// A bar along the top of the frame: two caps in their own sizes, and the middle stretched or tiled between them.
void drawLeftMiddleRight(QPainter& painter, const Picture& left, const Picture& middle, const Picture& right,
    const QRectF& frame, bool tile = false);

// The ends of a picture that are not stretched with its middle.
struct WsImageSegments {
    double first;  // the left one, or the bottom one
    double last;
    Qt::Orientation orientation = Qt::Horizontal;
};
// A `source` without width stands for the whole picture.
void drawThreeSegmentsInRect(QPainter& painter, const Picture& image, const QRectF& rect,
    const WsImageSegments& segments, QRectF source = {}, double opacity = 1);

// ---- Offered: Corvina does not call these ----

Picture scaledCopyWithSize(
    const Picture& image, QSize size, Qt::TransformationMode interpolation = Qt::SmoothTransformation);
