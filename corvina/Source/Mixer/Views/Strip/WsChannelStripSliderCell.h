// The volume fader and the knobs of a channel strip. A drag changes the value relative to where it is, upwards for
// more. A click with Alt or Shift sets the alternate value; a double click lets the user type one. Main thread only.
//
//     m_pan = add(std::make_shared<WsChannelStripSliderCell>(
//         WsChannelStripSliderCell::Knob, -64, 63, &WsPanFormatter::sharedFormatter()));
//     m_pan->valueChanged = [this](double value) { editor().setPan(int(value)); };
//     m_pan->setValue(dataSource().pan());
#pragma once

#include <functional>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"

class Formatter;

class WsChannelStripSliderCell : public MixerCell {
public:
    enum Kind { Fader, Knob, SmallKnob };
    // A small knob has no room for the text of its value.
    WsChannelStripSliderCell(Kind kind, double minValue, double maxValue, const Formatter& formatter);

    // Called whenever the user has changed the value.
    std::function<void(double value)> valueChanged;
    // Called when the user starts and ends a drag.
    std::function<void(bool isTracking)> trackingChanged;

    double alternateValue = 0;
    // The number of pixels per step, and the size of a step.
    double trackingDivisor = 1;
    double valueIncrement = 1;
    // For steps of varying size: returns the value that is `steps` away from `value`.
    std::function<double(double value, int steps)> valueAfterSteps;
    // The knob displays the distance from the middle, to the left or right.
    bool showsSign = false;
    // The knob looks muted at the lowest value.
    bool showsMuteAtMinValue = false;

    QSize size() const;
    double value() const { return m_value; }
    // Ignored while the user drags.
    void setValue(double value);

    // Changes the value by steps, like a short drag. For keys.
    void step(int steps);

    bool isClickable() const override { return true; }
    // A click without a mouse (keyboard, accessibility) also lets the user type.
    void click(Click click = Click::Single) override;
    QString accessibleValue() const override;

protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    void take(double value);
    void editValue();
    double valueAt(int steps) const;
    double part() const { return (m_value - m_minValue) / (m_maxValue - m_minValue); }
    void drawFader(QPainter& painter) const;
    void drawKnob(QPainter& painter) const;
    void drawText(QPainter& painter) const;
    // The knob of the fader.
    QRectF knobRect() const;
    QRectF textRect() const;

    const Kind m_kind;
    const double m_minValue;
    const double m_maxValue;
    const Formatter& m_formatter;
    double m_value = 0;
    bool m_isTracking = false;
    double m_trackingValue = 0;  // the value at the start of the drag; for a knob, after the last step
    double m_trackingY = 0;
};
