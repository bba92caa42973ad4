// The highest level that a channel strip has lately had, in dB. It turns red when that was above full scale, and stays
// so for five minutes; a click clears it, and so does another patch. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"

class WsClipIndicatorCell : public MixerCell {
public:
    WsClipIndicatorCell();

    QSize size() const { return {19, 12}; }
    // An amplitude, with 1 for full scale. Lower ones than that which is shown are passed over.
    void setPeakValue(float peak);
    void reset();

    QString accessibleValue() const override;

protected:
    void draw(QPainter& painter) override;

private:
    float m_peak = 0;
    bool m_isClipping = false;
    DelayedCalls m_delayed;
    Observation m_nodeObservation;
};
