/*
 * Keeps a curve as points in a unit square and paints it over a fixed grid of frequencies and
 * gains. A change of the points leads to a repaint, which maps grid and curve through the same
 * transform, so that they stay aligned at any size.
 */
#include "pelionpro/ui/PlugInCurveView.h"

#include <QPainter>
#include <cmath>

PlugInCurveView::PlugInCurveView(QWidget* parent) : QWidget(parent)
{
    setAccessibleName(tr("Curve"));
    setMinimumSize(300, 160);
}

void PlugInCurveView::setPoints(std::span<const PnPoint> points)
{
    QPolygonF polygon;
    for (const auto& [x, y] : points)
        polygon << QPointF(x, y);
    if (polygon != std::exchange(m_points, polygon))
        update();
}

void PlugInCurveView::paintEvent(QPaintEvent*)
{
    const QColor background(24, 28, 34), grid(58, 65, 75), labels(140, 150, 162), curve(110, 190, 255);
    // Flips y, which widgets count downwards: (0, 0) lands on the bottom left pixel and (1, 1) on
    // the top right one.
    const auto toView = QTransform::fromTranslate(0, height() - 1).scale(width() - 1, 1 - height());
    QPainter painter(this);
    painter.fillRect(rect(), background);

    const auto drawMark = [&](const QLineF& line, const QString& label) {
        painter.setPen(grid);
        painter.drawLine(toView.map(line));
        painter.setPen(labels);
        painter.drawText(toView.map(line.p1()) + QPointF(3, -3), label);
    };
    for (const int frequency : {50, 100, 200, 500, 1000, 2000, 5000, 10'000}) {
        // The width spans three decades from 20 Hz, so 200 Hz is at log10(10) / 3 = 0.33.
        const double x = std::log10(frequency / 20.0) / 3;
        drawMark({x, 0, x, 1}, frequency < 1000 ? QString::number(frequency) : tr("%1k").arg(frequency / 1000));
    }
    for (const int gain : {-12, 0, 12})
        drawMark({0, 0.5 + gain / 48.0, 1, 0.5 + gain / 48.0}, tr("%1 dB").arg(gain));

    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(curve.red(), curve.green(), curve.blue(), 60));
    // The two extra points close the area along the 0 dB line, so boosts and cuts are both filled
    // towards it.
    painter.drawPolygon(toView.map(QPolygonF(m_points) << QPointF(1, 0.5) << QPointF(0, 0.5)));
    painter.setPen(QPen(curve, 2));
    painter.drawPolyline(toView.map(m_points));
}
