/*
 * Drives the glow of a learn button with a timer that counts through a cycle of steps. Each tick
 * advances the step and asks the segment to redraw, and drawGlow() turns the step into colours
 * through pulseStatus(). The running timer is itself the pulsating flag, so no second flag can
 * disagree with it.
 */
#include "corvina/Source/UI/Cells/WsLearnButtonCell.h"

#include <QPainter>

#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "frameworks/Tessel/SegmentedControl.h"

namespace {

constexpr std::chrono::milliseconds pulseInterval(50);
// Down and up again take 20 steps of 50 ms, which makes one second.
constexpr int stepsEachWay = 10;

QColor rgb(double red, double green, double blue) { return QColor::fromRgbF(float(red), float(green), float(blue)); }

}  // namespace

WsLearnButtonCell::WsLearnButtonCell(Segment& segment) : m_segment(segment)
{
    m_pulse.setInterval(pulseInterval);
    m_pulse.callOnTimeout(this, &WsLearnButtonCell::firePulse);
    setPulsating(false);
}

// Going back to step 0 makes each start begin at full brightness.
void WsLearnButtonCell::setPulsating(bool pulsating)
{
    m_step = 0;
    pulsating ? m_pulse.start() : m_pulse.stop();
    m_segment.setLabel(pulsating ? tr("Learning") : tr("Learn"));
}

// The distance from the middle of the cycle gives a triangle wave: step 0 yields 1, step 10 yields
// 0 and step 15 yields 0.5.
double WsLearnButtonCell::pulseStatus() const
{
    return pulsating() ? double(std::abs(m_step - stepsEachWay)) / stepsEachWay : 0;
}

void WsLearnButtonCell::firePulse()
{
    m_step = (m_step + 1) % (2 * stepsEachWay);
    m_segment.setNeedsDisplay();
}

void WsLearnButtonCell::drawGlow(QPainter& painter) const
{
    const double s = pulseStatus();
    const auto rim = m_segment.frame().adjusted(1, 2, -1, -2);
    const auto face = rim.adjusted(1, 1, -1, -1);
    drawGradientWithStartColor(
        painter, roundedRectPath(rim, 2), rgb(0.549, 0.278, 0.337), rgb(0.655, 0.3042, 0.4086), 90);
    drawGlassGradientWithStartColor(painter, roundedRectPath(face, 2),
        rgb(0.984 - 0.011 * s, 0.522 + 0.113 * s, 0.596 + 0.110 * s),
        rgb(0.996 - 0.016 * s, 0.388 + 0.153 * s, 0.486 + 0.149 * s),
        rgb(0.953 - 0.012 * s, 0.286 + 0.134 * s, 0.396 + 0.126 * s),
        rgb(0.988 - 0.012 * s, 0.294 + 0.169 * s, 0.408 + 0.161 * s));

    // The four edge lines stop short of the corners of the face, which are rounded.
    const auto inner = face.adjusted(1, 1, -1, -1);
    painter.fillRect(QRectF(inner.left(), face.top(), inner.width(), 1), Qt::white);
    painter.fillRect(QRectF(inner.left(), inner.bottom(), inner.width(), 1), rgb(0.945, 0.561, 0.62));
    for (const double x : {face.left(), inner.right()})
        painter.fillRect(QRectF(x, inner.top(), 1, inner.height()), QColor::fromRgbF(1, 1, 1, 0.3F));
}
