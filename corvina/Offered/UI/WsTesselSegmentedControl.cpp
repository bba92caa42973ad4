/*
 * Draws a segment as its picture alone, centered horizontally at the top of its frame, with its
 * state shown by the opacity.
 */
#include "corvina/Offered/UI/WsTesselSegmentedControl.h"

#include <QPainter>

void WsTesselSegmentedControl::drawSegment(QPainter& painter, const Segment& segment)
{
    const auto& image = segment.image();
    const auto& frame = segment.frame();
    const QPointF corner(frame.left() + (frame.width() - image.size().width()) / 2.0, frame.top());
    // Disabled takes precedence over pressed, and a disabled control fades all its segments.
    painter.setOpacity(!segment.isEnabled() || !isEnabled() ? 0.5 : segment.isPressed() ? 0.7 : 1);
    image.draw(painter, {corner, image.size()});
}
