/*
 * Shows the highest peak as a number over a small light. A peak passes through setPeakValue(),
 * which raises the held value and restarts one timer; the timer, a click and a change of node all
 * end in reset(), which clears the value and the light together.
 */
#include "corvina/Source/Mixer/Views/Strip/WsClipIndicatorCell.h"

#include <QPainter>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsLevelFormatter.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/observing/NotificationCenter.h"

WsClipIndicatorCell::WsClipIndicatorCell()
    : m_nodeObservation(NotificationCenter::defaultCenter().addObserver(
          WsCorvinaEngine::currentNodeChangedNotification, [this] { reset(); }))
{
    action = [this](Click) { reset(); };
}

void WsClipIndicatorCell::setPeakValue(float peak)
{
    // An equal peak gets through, so a steady level keeps renewing its display time.
    if (peak <= 0 || peak < m_peak)
        return;
    constexpr double secondsOfPeak = 10;
    constexpr double secondsOfClipping = 300;
    const auto former = accessibleValue();
    m_peak = peak;
    m_isClipping |= peak > 1;
    m_delayed.cancelAll();
    // No lower peak gets this far, so this one is the maximum and decides the time: 0.5 is held
    // for 10 seconds, 1.2 for 300.
    m_delayed.perform("reset", peak > 1 ? secondsOfClipping : secondsOfPeak, [this] { reset(); });
    if (accessibleValue() != former)
        setNeedsDisplay();
}

void WsClipIndicatorCell::reset()
{
    m_delayed.cancelAll();
    if (m_peak == 0)
        return;
    m_peak = 0;
    m_isClipping = false;
    setNeedsDisplay();
}

QString WsClipIndicatorCell::accessibleValue() const
{
    return m_peak > 0 ? WsLevelFormatter::sharedFormatter().stringForObjectValue(m_peak) : QString();
}

void WsClipIndicatorCell::draw(QPainter& painter)
{
    // The light's picture has the normal part on top and the clipping part one cell height below.
    image(MixerImage::ClippingLight)
        .draw(painter, frame(), QRectF(QPointF(0, m_isClipping ? size().height() : 0), size()));
    painter.setFont(theme::font(9, true));
    painter.setPen(color(m_isClipping ? MixerColor::ClippingText : MixerColor::PeakText));
    if (m_peak > 0)
        painter.drawText(frame().adjusted(0, 0, -1, 0), Qt::AlignRight | Qt::AlignVCenter,
            WsLevelClipFormatter::sharedFormatter().stringForObjectValue(m_peak));
}
