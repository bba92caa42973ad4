/*
 * Lets a number field be changed by dragging in its text. The field's line edit receives the
 * mouse, so an event filter on it notes the press, turns movement into steps and leaves the rest
 * to NumberField. Two joined fields also share the state of a drag, so that an end that was pushed
 * along can return.
 */
#include "frameworks/Tessel/Scrubber.h"

#include <QLineEdit>
#include <QMouseEvent>
#include <algorithm>
#include <cmath>
#include <utility>

// Leaves out the minus sign: "-12" gives location 1 and length 2.
ScrubbableNumberFormatter::Range ScrubbableNumberFormatter::substringRangeForSegmentWithTag(
    int, const QVariant& value) const
{
    const auto text = stringForObjectValue(value);
    const int sign = text.startsWith('-') ? 1 : 0;
    return {sign, int(text.size()) - sign};
}

Scrubber::Scrubber(const NumberRange& range, QWidget* parent)
    : NumberField(range, parent),
      m_scrubbableFormatter(dynamic_cast<const ScrubbableNumberFormatter*>(range.formatter)),
      m_coarseIncrement(10 * range.step),
      m_fineIncrement(range.step)
{
    lineEdit()->setCursor(Qt::SizeVerCursor);
    lineEdit()->installEventFilter(this);
}

void Scrubber::setAllowsTextEntry(bool allows) { lineEdit()->setReadOnly(!allows); }

// Each keeps a plain pointer to the other, so both must live as long as either can be dragged.
void Scrubber::joinEnds(Scrubber& low, Scrubber& high)
{
    low.m_otherEnd = &high;
    low.m_isLowEnd = true;
    high.m_otherEnd = &low;
}

// This end has taken the other one along, which returns as far as this end allows.
void Scrubber::bringBackOtherEnd()
{
    // With a low end at 10 and a high end at 20, dragging the low one to 30 and back to 25 returns
    // the high one to 25; going on to 5 leaves it at 20, where it began.
    const double end = m_isLowEnd ? std::max(value(), m_otherEndBefore) : std::min(value(), m_otherEndBefore);
    const double former = std::exchange(m_otherEndNow, end);
    // Only the way back is announced here, not the way out.
    if (m_isLowEnd ? end < former : end > former)
        emit m_otherEnd->taken(end);
}

bool Scrubber::eventFilter(QObject* text, QEvent* event)
{
    if (event->type() == QEvent::MouseMove)
        return scrub(*static_cast<QMouseEvent*>(event));
    if (event->type() == QEvent::MouseButtonPress) {
        m_yOfLastStep = static_cast<QMouseEvent*>(event)->pos().y();
        m_isScrubbing = false;
    } else if (event->type() == QEvent::MouseButtonRelease) {
        m_yOfLastStep.reset();
    }
    return NumberField::eventFilter(text, event);
}

bool Scrubber::scrub(const QMouseEvent& event)
{
    if (!m_yOfLastStep || !(event.buttons() & Qt::LeftButton) || isReadOnly() || !isEnabled())
        return false;
    // Up is positive, as y grows downwards. Moving from 100 to 91 gives 9 / 4 = 2 steps and sets
    // the mark to 92, so the odd pixel counts towards the next step.
    const int steps = (*m_yOfLastStep - event.pos().y()) / pixelsPerStep;
    // Once a drag has begun, small movements are kept from the line edit, too; before that it gets
    // them as usual.
    if (steps == 0)
        return m_isScrubbing;
    // Taken before the first step, while the other end still has its old value.
    if (!std::exchange(m_isScrubbing, true) && m_otherEnd)
        m_otherEndBefore = m_otherEndNow = m_otherEnd->value();
    *m_yOfLastStep -= steps * pixelsPerStep;

    const double normal = singleStep();
    // Shift wins if both keys are down. With two decimals, no increment is below 0.01. The normal
    // step is put back after stepBy().
    if (event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier))
        setSingleStep(std::max(event.modifiers() & Qt::ShiftModifier ? m_coarseIncrement : m_fineIncrement,
            std::pow(10, -decimals())));
    stepBy(steps);
    setSingleStep(normal);
    if (m_otherEnd)
        bringBackOtherEnd();
    if (m_scrubbableFormatter) {
        const auto segment = m_scrubbableFormatter->substringRangeForSegmentWithTag(0, value());
        lineEdit()->setSelection(segment.location, segment.length);
    }
    return true;
}
