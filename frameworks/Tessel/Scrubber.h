// A number field whose value can also be changed by dragging up and down: with Shift in coarse steps, with Ctrl in fine
// steps. A click without dragging starts text entry. Main thread only.
#pragma once

#include <optional>

#include "platform/ui/NumberField.h"

// A formatter that also defines which segment of the text is changed by dragging.
class ScrubbableNumberFormatter : public Formatter {
public:
    struct Range {
        int location;
        int length;
        friend bool operator==(Range, Range) = default;
    };

    // An integer with a single segment.
    QString stringForObjectValue(const QVariant& value) const override { return QString::number(value.toInt()); }
    virtual Range substringRangeForSegmentWithTag(int tag, const QVariant& value) const;
};

class Scrubber : public NumberField {
    Q_OBJECT
public:
    static constexpr int pixelsPerStep = 4;

    explicit Scrubber(const NumberRange& range, QWidget* parent = nullptr);

    // Whether text entry is possible.
    void setAllowsTextEntry(bool allows);
    // Defaults: ten steps of the range, and one step. Increments are at least the displayed resolution.
    void setCoarseIncrement(double increment) { m_coarseIncrement = increment; }
    void setFineIncrement(double increment) { m_fineIncrement = increment; }

    // For the fields of a range, where an end that moves beyond the other one takes that along: if it is dragged back,
    // the other end returns, too.
    static void joinEnds(Scrubber& low, Scrubber& high);

protected:
    bool eventFilter(QObject* text, QEvent* event) override;

private:
    bool scrub(const QMouseEvent& event);
    void bringBackOtherEnd();

    const ScrubbableNumberFormatter* m_scrubbableFormatter;
    double m_coarseIncrement;
    double m_fineIncrement;
    std::optional<int> m_yOfLastStep;  // set while the mouse button is down
    bool m_isScrubbing = false;

    Scrubber* m_otherEnd = nullptr;  // null if this is not the end of a range
    bool m_isLowEnd = false;
    double m_otherEndBefore = 0;  // its value when the drag began
    double m_otherEndNow = 0;     // its field may not show it yet
};
