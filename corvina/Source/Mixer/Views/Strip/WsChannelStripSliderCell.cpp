/*
 * Shows a value as a fader or knob and lets the user change it by dragging, stepping, clicking or
 * typing. Values from the user go through take(), which limits, stores and reports them with
 * valueChanged, whereas setValue() takes values from the program and reports nothing. Drags and
 * steps are enclosed in trackingChanged(true) and trackingChanged(false), so that a receiver can
 * treat them as one gesture. The drawing code derives everything from the stored value.
 */
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripSliderCell.h"

#include <QCursor>
#include <QPainter>
#include <algorithm>
#include <cmath>
#include <utility>

#include "frameworks/Tessel/theme.h"
#include "platform/model/values/Formatter.h"
#include "platform/ui/CellView.h"
#include "platform/ui/TextField.h"

namespace {

const QCursor& trackingCursor()
{
    static const QCursor cursor = [] {
        const auto picture = Picture::named("Cursor_ValueLine");
        return picture ? QCursor(QPixmap::fromImage(picture.image()), 8, 8) : QCursor(Qt::SizeVerCursor);
    }();
    return cursor;
}

}  // namespace

// The value starts at the minimum. minValue must not exceed maxValue, as std::clamp requires.
WsChannelStripSliderCell::WsChannelStripSliderCell(
    Kind kind, double minValue, double maxValue, const Formatter& formatter)
    : m_kind(kind), m_minValue(minValue), m_maxValue(maxValue), m_formatter(formatter), m_value(minValue)
{
}

QSize WsChannelStripSliderCell::size() const
{
    if (m_kind != Fader)
        return image(m_kind == Knob ? MixerImage::KnobSlot : MixerImage::SmallKnobSlot).size();
    // The extra pixel is the left margin that knobRect() leaves beside the knob.
    return {image(MixerImage::FaderKnob).size().width() + 1, image(MixerImage::FaderSlot).size().height()};
}

QString WsChannelStripSliderCell::accessibleValue() const
{
    // The picture of a fader has no room for some signs.
    return m_kind == Fader ? m_formatter.editingStringForObjectValue(m_value)
                           : m_formatter.stringForObjectValue(m_value);
}

// ---- Values ----

void WsChannelStripSliderCell::setValue(double value)
{
    value = std::clamp(value, m_minValue, m_maxValue);
    // During a drag the new value is dropped, not kept for later, so that updates from outside
    // cannot pull the knob away from the mouse.
    if (!m_isTracking && std::exchange(m_value, value) != value)
        setNeedsDisplay();
}

// Also reports the present value, which other selected strips may not have yet.
void WsChannelStripSliderCell::take(double value)
{
    value = std::clamp(value, m_minValue, m_maxValue);
    if (std::exchange(m_value, value) != value)
        setNeedsDisplay();
    if (valueChanged)
        valueChanged(value);
}

void WsChannelStripSliderCell::step(int steps)
{
    // Acts like a very short drag but leaves m_isTracking unset, so setValue() still works inside
    // the callbacks. valueAt() counts from m_trackingValue, which must be set first.
    if (trackingChanged)
        trackingChanged(true);
    m_trackingValue = m_value;
    take(valueAt(steps));
    if (trackingChanged)
        trackingChanged(false);
}

void WsChannelStripSliderCell::click(Click click)
{
    if (click == Click::Alternate)
        take(alternateValue);
    else if (view())
        editValue();
}

void WsChannelStripSliderCell::editValue()
{
    // Wide enough for typing, and inside the strip.
    QRectF rect(0, 0, 44, 17);
    rect.moveCenter(textRect().center());
    // Moves the field left without making it narrower: in a view 60 wide, its right edge is at 58
    // at most.
    rect.moveRight(std::min<double>(rect.right(), view()->width() - 2));
    // The callback holds a shared pointer, so the cell outlives the open field. This needs a cell
    // that is itself owned by a shared pointer.
    const auto self = std::static_pointer_cast<WsChannelStripSliderCell>(shared_from_this());
    auto* field = view()->editText(rect, m_formatter.editingStringForObjectValue(m_value), [self](const QString& text) {
        // Text that the formatter cannot read leaves the value alone, and a number out of range is
        // limited by take().
        if (const auto value = self->m_formatter.getObjectValueForString(text); value.isValid())
            self->take(value.toDouble());
    });
    field->setAccessibleName(accessibleName);
    field->setFont(theme::font(10, true));
    field->setAlignment(Qt::AlignCenter);
}

// ---- Mouse ----

bool WsChannelStripSliderCell::startTracking(QPointF point, Click click)
{
    // These clicks start no drag, so continueTracking() and stopTracking() then do nothing.
    if (click == Click::Alternate || click == Click::Double) {
        this->click(click);
        return true;
    }
    m_isTracking = true;
    m_trackingValue = m_value;
    m_trackingY = point.y();
    if (view())
        view()->setCursor(trackingCursor());
    if (trackingChanged)
        trackingChanged(true);
    return true;
}

double WsChannelStripSliderCell::valueAt(int steps) const
{
    // Returns the start value exactly, without a detour through valueAfterSteps. The result for
    // other steps can be out of range, so callers limit it.
    if (steps == 0)
        return m_trackingValue;
    return valueAfterSteps ? valueAfterSteps(m_trackingValue, steps) : m_trackingValue + steps * valueIncrement;
}

void WsChannelStripSliderCell::continueTracking(QPointF point)
{
    if (!m_isTracking)
        return;
    // Moving up gives positive steps, and fractions are cut off. A fader goes on even with 0
    // steps, since its steps count from the start of the drag and 0 means that it has come back
    // there.
    const int steps = int((m_trackingY - point.y()) / trackingDivisor);
    if (steps == 0 && m_kind != Fader)
        return;
    if (const double value = std::clamp(valueAt(steps), m_minValue, m_maxValue); value != m_value)
        take(value);
    // A knob counts anew after each move but keeps the unused distance. With a divisor of 3, going
    // from y 100 to 92 gives 2 steps and a new start at 94. At a limit a knob therefore turns back
    // at once, while a fader first needs the mouse to return.
    if (m_kind != Fader) {
        m_trackingY -= steps * trackingDivisor;
        m_trackingValue = m_value;
    }
}

void WsChannelStripSliderCell::stopTracking(bool /*mouseIsUp*/)
{
    // The flag is cleared before trackingChanged(false), so a setValue() from that callback is
    // accepted.
    if (!std::exchange(m_isTracking, false))
        return;
    if (view())
        view()->unsetCursor();
    if (trackingChanged)
        trackingChanged(false);
}

// ---- Drawing ----

QRectF WsChannelStripSliderCell::knobRect() const
{
    const auto knob = image(MixerImage::FaderKnob).size();
    // With a frame 103 high and a knob 30 high, the bottom of the knob is at 100 when part() is 0
    // and at 30 when it is 1, where the knob touches the top. Rounding keeps it on whole pixels
    // within the frame.
    const double bottom = std::round(frame().height() - 3 - part() * (frame().height() - knob.height() - 3));
    return {frame().x() + 1, frame().y() + bottom - knob.height(), double(knob.width()), double(knob.height())};
}

QRectF WsChannelStripSliderCell::textRect() const { return m_kind == Fader ? knobRect() : frame(); }

void WsChannelStripSliderCell::draw(QPainter& painter)
{
    // The muted picture replaces both the knob and its text.
    const bool isMuted = showsMuteAtMinValue && m_value <= m_minValue;
    if (isMuted)
        image(MixerImage::MutedKnob).draw(painter, frame());
    else if (m_kind == Fader)
        drawFader(painter);
    else
        drawKnob(painter);
    if (m_kind != SmallKnob && !isMuted)
        drawText(painter);
}

void WsChannelStripSliderCell::drawText(QPainter& painter) const
{
    painter.setFont(theme::font(9, true));
    const auto text = m_formatter.stringForObjectValue(m_value);
    if (m_kind == Fader) {
        // The shadow is drawn first and one pixel lower, so that the text lies on top of it.
        painter.setPen(color(MixerColor::FaderTextShadow));
        painter.drawText(textRect().translated(0, 1), Qt::AlignCenter, text);
    }
    painter.setPen(color(m_kind == Fader ? MixerColor::FaderText : MixerColor::KnobText));
    painter.drawText(textRect(), Qt::AlignCenter, text);
}

// The slot consists of a dark column with a lit one next to it.
void WsChannelStripSliderCell::drawFader(QPainter& painter) const
{
    const auto& slot = image(MixerImage::FaderSlot);
    const auto knob = knobRect();
    const double width = slot.size().width() / 2;
    const double above = knob.bottom() - frame().y();
    const QRectF dark(0, 0, width, above);
    const QRectF lit(0, above, width, frame().height() - above);
    slot.draw(painter, dark.translated(frame().topLeft()), dark);
    // Only the source is shifted to the second column; the target stays in place, so the slot
    // appears to change from dark to lit at the bottom of the knob.
    slot.draw(painter, lit.translated(frame().topLeft()), lit.translated(width, 0));
    image(MixerImage::FaderKnob).draw(painter, knob);
}

void WsChannelStripSliderCell::drawKnob(QPainter& painter) const
{
    const bool isSmall = m_kind == SmallKnob;
    image(isSmall ? MixerImage::SmallKnobSlot : MixerImage::KnobSlot).draw(painter, frame());
    // The arc runs clockwise from the lower left or, for values with a centre, from the top to the side of the value.
    // Angles are in sixteenths of a degree, counter-clockwise from the right.
    const double radius = isSmall ? 6.5 : 15.5;
    const double sweep = (isSmall ? 270 : 296) * 16;
    const auto center = frame().topLeft() + (isSmall ? QPointF(8.5, 7.5) : QPointF(16.5, 17.5));
    // Half the sweep to the left of the top: 90 + 148 = 238 degrees for a large knob, 225 for a
    // small one.
    const double start = showsSign ? 90 * 16 : 90 * 16 + sweep / 2;
    painter.setPen(Qt::NoPen);
    painter.setBrush(color(isSmall ? MixerColor::SmallKnobValue : MixerColor::KnobValue));
    // Qt draws negative spans clockwise. At a part() of 0.5, a large knob covers 148 degrees and
    // ends at the top; with showsSign the span is 0, and lower values give a positive span to the
    // left.
    painter.drawPie(QRectF(center.x() - radius, center.y() - radius, 2 * radius, 2 * radius), int(start),
        -int((showsSign ? part() - 0.5 : part()) * sweep));
    image(isSmall ? MixerImage::SmallKnob : MixerImage::Knob).draw(painter, frame());
}
