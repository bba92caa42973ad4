/*
 * Turns the points of an EQ curve into two paths, a line and a filled area, and paints them over
 * the button's picture. showCurve() and showNoEQ() rebuild or clear the paths and choose the
 * state; draw() adds the curve only in state 1.
 */
#include "corvina/Source/Mixer/Views/Strip/WsEQThumbnailCell.h"

#include <QPainter>
#include <algorithm>

namespace {

constexpr QRectF curveArea(1, 1, 54, 20);

}  // namespace

void WsEQThumbnailCell::showNoEQ()
{
    m_strokePath = {};
    m_fillPath = {};
    setState(0);
    setNeedsDisplay();
}

void WsEQThumbnailCell::showCurve(const QList<QPointF>& points)
{
    m_strokePath = {};
    m_fillPath = {};
    setState(1);
    setNeedsDisplay();
    // This also holds for an empty list, so first() and last() below have a point to return.
    if (std::ranges::all_of(points, [](QPointF point) { return point.y() == 0.5; }))
        return;
    // Half a pixel is taken off each side, so the point (1, 1) lands at (54.5, 20.5).
    const auto inner = curveArea.adjusted(0.5, 0.5, -0.5, -0.5);
    const double middle = inner.y() + std::round(inner.height() / 2) + 0.5;
    const auto place = [&](QPointF point) {
        return QPointF(inner.x() + inner.width() * point.x(), inner.y() + inner.height() * point.y());
    };
    const auto first = place(points.first());
    const auto last = place(points.last());
    m_strokePath.moveTo(first);
    m_fillPath.moveTo(curveArea.left(), middle);
    m_fillPath.lineTo(curveArea.left(), first.y());
    m_fillPath.lineTo(first);
    for (qsizetype i = 1; i < points.size(); ++i) {
        // A point level with the one before it adds nothing, but the last one is kept so that the
        // curve reaches the right end.
        if (i < points.size() - 1 && points[i].y() == points[i - 1].y())
            continue;
        m_strokePath.lineTo(place(points[i]));
        m_fillPath.lineTo(place(points[i]));
    }
    m_fillPath.lineTo(curveArea.right(), last.y());
    m_fillPath.lineTo(curveArea.right(), middle);
    m_fillPath.closeSubpath();
}

void WsEQThumbnailCell::draw(QPainter& painter)
{
    WsMixerButtonCell::draw(painter);
    if (state() != 1)
        return;
    // From here on y grows upwards from the bottom of the frame, as the paths and the clip area
    // expect.
    painter.translate(frame().bottomLeft());
    painter.scale(1, -1);
    painter.setClipRect(curveArea, Qt::IntersectClip);
    painter.fillPath(m_fillPath, color(MixerColor::EQFill));
    painter.setPen(color(MixerColor::EQZeroLine));
    const double middle = std::round(frame().height() / 2) + 0.5;
    painter.drawLine(QPointF(1.5, middle), QPointF(54.5, middle));
    painter.strokePath(m_strokePath, color(MixerColor::EQLine));
}
