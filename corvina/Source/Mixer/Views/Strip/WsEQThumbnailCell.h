// A thumbnail of the channel's EQ curve: dark with the curve if there is an EQ, else plain. Main thread only.
#pragma once

#include <QPainterPath>

#include "corvina/Source/Mixer/Views/Strip/WsMixerButtonCell.h"

class WsEQThumbnailCell : public WsMixerButtonCell {
public:
    WsEQThumbnailCell() : WsMixerButtonCell(MixerImage::EQBackground, {0, 1}) {}

    // By rising frequency, from 0 to 1 on both axes, with 0 dB at 0.5.
    void showCurve(const QList<QPointF>& points);
    void showNoEQ();

protected:
    void draw(QPainter& painter) override;

private:
    // y grows upwards from the bottom of the frame; empty for a flat curve.
    QPainterPath m_strokePath;
    QPainterPath m_fillPath;
};
