// The highest level that a channel strip has lately had, in dB. It turns red when that was above full scale, and stays
// so for five minutes; a click clears it. Main thread only.
#pragma once

#include "platform/model/DelayedCalls.h"
#include "platform/ui/Cell.h"
#include "platform/ui/Picture.h"

class WsClipIndicatorCell : public Cell {
public:
    WsClipIndicatorCell()
    {
        action = [this](Click) { reset(); };
    }

    QSize size() const { return {19, 12}; }
    // An amplitude, with 1 for full scale. Lower ones than that which is shown are passed over.
    void setPeakValue(float peak);
    void reset();

    QString accessibleValue() const override;

protected:
    void draw(QPainter& painter) override;

private:
    Picture m_picture = Picture::named("LevelMeterClippingLEDTransp");
    float m_peak = 0;
    bool m_isClipping = false;
    DelayedCalls m_delayed;
};
