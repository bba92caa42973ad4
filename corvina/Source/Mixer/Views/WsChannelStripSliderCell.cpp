/*
 * Draws one value as a fader or a rotary knob, and turns drags, clicks and typed text into new
 * values. What the user does ends in take(), which clamps, stores, redraws and reports through
 * valueChanged. setValue() is the way in for the model: it reports nothing, and is ignored during
 * a drag so that it can't pull the value from under the pointer. A drag runs from startTracking()
 * through continueTracking() to stopTracking(), and counts its steps from m_trackingValue and
 * m_trackingY.
 */
#include "corvina/Source/Mixer/Views/WsChannelStripSliderCell.h"

#include <QPainter>
#include <algorithm>
#include <cmath>
#include <utility>

#include "frameworks/Tessel/theme.h"
#include "platform/model/Formatter.h"
#include "platform/ui/CellView.h"
#include "platform/ui/TextField.h"

namespace {

const Picture& faderSlot()
{
    static const auto picture = Picture::named("MixerFaderBackgroundTransp");  // dark, and lit beside it
    return picture;
}

const Picture& faderKnob()
{
    static const auto picture = Picture::named("MixerFaderKnob1Transp");
    return picture;
}

}  // namespace

WsChannelStripSliderCell::WsChannelStripSliderCell(
    Kind kind, double minValue, double maxValue, const Formatter& formatter)
    : m_kind(kind), m_minValue(minValue), m_maxValue(maxValue), m_formatter(formatter)
{
}

QSize WsChannelStripSliderCell::size() const
{
    if (m_kind == Knob)
        return Picture::named("MixerLargeRotaryTransp").size();
    // The picture holds two forms of the slot side by side, so the cell is half as wide.
    return {faderSlot().size().width() / 2, faderSlot().size().height()};
}

QString WsChannelStripSliderCell::accessibleValue() const { return m_formatter.stringForObjectValue(m_value); }

// ---- Values ----

void WsChannelStripSliderCell::setValue(double value)
{
    value = std::clamp(value, m_minValue, m_maxValue);
    if (!m_isTracking && std::exchange(m_value, value) != value)
        setNeedsDisplay();
}

void WsChannelStripSliderCell::take(double value)
{
    value = std::clamp(value, m_minValue, m_maxValue);
    // An unchanged value is not reported, so pushing on past an end causes no more calls. m_value
    // is new before valueChanged runs, so a reload that this sets off already finds it here.
    if (std::exchange(m_value, value) == value)
        return;
    setNeedsDisplay();
    if (valueChanged)
        valueChanged(value);
}

void WsChannelStripSliderCell::click(Click click)
{
    if (click == Click::Alternate)
        return take(alternateValue);
    if (!view())
        return;
    // Wide enough to type in, and within the strip.
    QRectF rect(0, 0, 44, 17);
    rect.moveCenter(textRect().center());
    // In a view 68 wide, a field centred at x = 50 would reach to 72 and is moved left to end at
    // 66.
    rect.moveRight(std::min<double>(rect.right(), view()->width() - 2));
    auto* field = view()->editText(rect, m_formatter.editingStringForObjectValue(m_value), [this](const QString& text) {
        // Text that can't be read as a value leaves the old one in place.
        if (const auto value = m_formatter.getObjectValueForString(text); value.isValid())
            take(value.toDouble());
    });
    field->setFont(theme::font(10, true));
    field->setAlignment(Qt::AlignCenter);
}

// ---- Mouse ----

bool WsChannelStripSliderCell::startTracking(QPointF point, Click click)
{
    if (click == Click::Alternate || click == Click::Double) {
        this->click(click);
        return true;
    }
    m_isTracking = true;
    m_trackingValue = m_value;
    m_trackingY = point.y();
    if (trackingChanged)
        trackingChanged(true);
    return true;
}

void WsChannelStripSliderCell::continueTracking(QPointF point)
{
    const int steps = int(std::floor((m_trackingY - point.y()) / trackingDivisor));
    if (!m_isTracking || (steps == 0 && m_kind == Knob))
        return;
    take(valueAfterSteps ? valueAfterSteps(m_trackingValue, steps) : m_trackingValue + steps);
    // A knob counts on from its last move, so after pushing past an end it turns back as soon as
    // the pointer does. A fader counts from the start of the drag and keeps its knob under the
    // pointer; zero steps count for it too, as they lead back to the starting value.
    if (m_kind == Knob) {
        m_trackingY = point.y();
        m_trackingValue = m_value;
    }
}

void WsChannelStripSliderCell::stopTracking(bool /*mouseIsUp*/)
{
    // The flag is cleared before the callback, since setValue() does nothing while it is set.
    if (std::exchange(m_isTracking, false) && trackingChanged)
        trackingChanged(false);
}

// ---- Drawing ----

QRectF WsChannelStripSliderCell::knobRect() const
{
    const auto knob = faderKnob().size();
    const double part = (m_value - m_minValue) / (m_maxValue - m_minValue);
    // The knob's lower edge. At the lowest value it is 3 above the end of the frame; at the
    // highest it equals the knob's height, so that the knob's top meets the frame's.
    const double bottom = std::round(frame().height() - 3 - part * (frame().height() - knob.height() - 3));
    return {frame().x() + 1, frame().y() + bottom - knob.height(), double(knob.width()), double(knob.height())};
}

QRectF WsChannelStripSliderCell::textRect() const { return m_kind == Fader ? knobRect() : frame(); }

void WsChannelStripSliderCell::draw(QPainter& painter)
{
    m_kind == Fader ? drawFader(painter) : drawKnob(painter);
    painter.setFont(theme::font(9, true));
    painter.setPen(theme::color(m_kind == Fader ? "faderTextColor" : "channelStripTextColor"));
    painter.drawText(textRect(), Qt::AlignCenter, accessibleValue());
}

void WsChannelStripSliderCell::drawFader(QPainter& painter) const
{
    const auto knob = knobRect();
    const double above = knob.center().y() - frame().y();
    const double width = frame().width();
    const QRectF dark(0, 0, width, above);
    const QRectF lit(0, above, width, frame().height() - above);
    faderSlot().draw(painter, dark.translated(frame().topLeft()), dark);
    // The same rows, taken from the lit half of the picture.
    faderSlot().draw(painter, lit.translated(frame().topLeft()), lit.translated(width, 0));
    faderKnob().draw(painter, knob);
}

void WsChannelStripSliderCell::drawKnob(QPainter& painter) const
{
    theme::drawImage(painter, "MixerLargeRotaryTransp", frame());
    // From the top to the side that the value lies on.
    constexpr double radius = 15;
    constexpr double sweep = 296;
    // Runs from -0.5 to 0.5. Qt counts sixteenths of a degree anticlockwise from three o'clock, so
    // the pie starts at 90 * 16 and a negative span goes clockwise. For a range of -64 to 63, the
    // value 63 gives 0.5 and a pie of 148 degrees to the right.
    const double part = (m_value - m_minValue) / (m_maxValue - m_minValue) - 0.5;
    const QPointF center = frame().topLeft() + QPointF(16.5, 17.5);
    painter.setPen(Qt::NoPen);
    painter.setBrush(theme::color("knobValueColor"));
    painter.drawPie(QRectF(center.x() - radius, center.y() - radius, 2 * radius, 2 * radius), 90 * 16,
        -int(part * sweep * 16));
    theme::drawImage(painter, "MixerLargeRotaryTop", frame());
}
