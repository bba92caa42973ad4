// A number field whose value can also be dragged up and down with the mouse: in coarse steps with Shift, in fine ones
// with Ctrl. A click without a drag starts typing. Main thread only.
#pragma once

#include <optional>

#include "platform/ui/NumberField.h"

// A formatter that knows which part of its text a drag changes.
class ScrubbableNumberFormatter : public Formatter {
public:
    struct Range {
        int location;
        int length;
        friend bool operator==(Range, Range) = default;
    };

    // A whole number, whose one segment is its digits.
    QString stringForObjectValue(const QVariant& value) const override { return QString::number(value.toInt()); }
    virtual Range substringRangeForSegmentWithTag(int tag, const QVariant& value) const;
};

class Scrubber : public NumberField {
    Q_OBJECT
public:
    static constexpr int pixelsPerStep = 4;

    explicit Scrubber(const NumberRange& range, QWidget* parent = nullptr);

    // Whether the number can also be typed.
    void setAllowsTextEntry(bool allows);
    // At first ten steps of the range, and one. No step is smaller than what the field shows.
    void setCoarseIncrement(double increment) { m_coarseIncrement = increment; }
    void setFineIncrement(double increment) { m_fineIncrement = increment; }

protected:
    bool eventFilter(QObject* text, QEvent* event) override;

private:
    bool scrub(const QMouseEvent& event);

    const ScrubbableNumberFormatter* m_scrubbableFormatter;
    double m_coarseIncrement;
    double m_fineIncrement;
    std::optional<int> m_yOfLastStep;  // while the button is down
    bool m_isScrubbing = false;
};
