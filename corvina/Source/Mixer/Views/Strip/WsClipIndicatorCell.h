// The highest recent level of a channel strip, in dB. It turns red if the level exceeds full scale, and stays red for
// five minutes. A click or a change of patch resets it. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"

class WsClipIndicatorCell : public MixerCell {
public:
    WsClipIndicatorCell();

    QSize size() const { return {19, 12}; }
    // An amplitude; 1 is full scale. Lower levels than the shown one are ignored.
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
