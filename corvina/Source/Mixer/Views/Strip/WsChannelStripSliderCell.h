// The volume fader and the knobs of a channel strip. A drag moves the value from where it is, upwards for more; a click
// with Alt or Shift sets the alternate value, and a double click lets the user type one. Main thread only.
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
    // Without a formatter the value is neither shown as a text nor typed.
    WsChannelStripSliderCell(Kind kind, double minValue, double maxValue, const Formatter* formatter);

    // Called whenever the user has set a value.
    std::function<void(double value)> valueChanged;
    // Called when the user begins and has ended to drag.
    std::function<void(bool isTracking)> trackingChanged;

    double alternateValue = 0;
    // How many pixels make a step, and how much a step is.
    double trackingDivisor = 1;
    double valueIncrement = 1;
    // The value that lies so many steps away from another one, where steps differ.
    std::function<double(double value, int steps)> valueAfterSteps;
    // The knob shows by how much the value lies to the left or right of the middle.
    bool showsSign = false;
    // At the lowest value the knob looks muted.
    bool showsMuteAtMinValue = false;

    QSize size() const;
    double value() const { return m_value; }
    // Does nothing while the user drags.
    void setValue(double value);

    bool isClickable() const override { return true; }
    // Without a mouse, too, a click lets the user type.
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
    const Formatter* m_formatter;
    double m_value = 0;
    bool m_isTracking = false;
    double m_trackingValue = 0;  // what it was where the drag began, or for a knob after the last step
    double m_trackingY = 0;
};
