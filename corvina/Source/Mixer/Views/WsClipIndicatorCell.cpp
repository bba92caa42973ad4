/*
 * Holds the highest level since the last reset, as text and as a colour. Each level that is
 * accepted starts the time anew. The reset comes by itself after 10 seconds, or after 300 if the
 * level was above full scale.
 */
#include "corvina/Source/Mixer/Views/WsClipIndicatorCell.h"

#include <QPainter>

#include "corvina/Source/Mixer/Views/WsLevelFormatter.h"
#include "frameworks/Tessel/theme.h"

void WsClipIndicatorCell::setPeakValue(float peak)
{
    // An equal peak passes, to start the time anew. After 1.2 a peak of 0.9 is dropped, so it
    // can't cut the 300 seconds down to 10.
    if (peak <= 0 || peak < m_peak)
        return;
    constexpr double secondsOfPeak = 10;
    constexpr double secondsOfClipping = 300;
    const auto former = accessibleValue();
    m_peak = peak;
    m_isClipping |= peak > 1;
    m_delayed.cancelAll();
    m_delayed.perform("reset", peak > 1 ? secondsOfClipping : secondsOfPeak, [this] { reset(); });
    if (accessibleValue() != former)
        setNeedsDisplay();
}

void WsClipIndicatorCell::reset()
{
    m_delayed.cancelAll();
    m_peak = 0;
    m_isClipping = false;
    setNeedsDisplay();
}

QString WsClipIndicatorCell::accessibleValue() const
{
    return m_peak > 0 ? WsLevelClipFormatter::sharedFormatter().stringForObjectValue(m_peak) : QString();
}

void WsClipIndicatorCell::draw(QPainter& painter)
{
    // The form for clipping lies below the normal one in the picture, 12 further down.
    m_picture.draw(painter, frame(), QRectF(QPointF(0, m_isClipping ? size().height() : 0), size()));
    painter.setFont(theme::font(9, true));
    painter.setPen(theme::color(m_isClipping ? "clippingTextColor" : "peakTextColor"));
    painter.drawText(frame().adjusted(0, 0, -2, 0), Qt::AlignRight | Qt::AlignVCenter, accessibleValue());
}
