// The texts of signal levels, which are amplitudes: 1 is full scale. They are shown in dB, and cannot be typed.
#pragma once

#include "platform/model/values/Formatter.h"

class WsLevelFormatter : public Formatter {
public:
    static const WsLevelFormatter& sharedFormatter();

    // The level in dB.
    float valueTransform(float amplitude) const;
    // Empty for silence, which begins at -90 dB.
    QString stringForDBValue(float dB) const;
    QString stringForObjectValue(const QVariant& amplitude) const override;
};

// For the readout of clipped levels, which tells over from under full scale by its colour: the last 10 dB below full
// scale have no sign.
class WsLevelClipFormatter : public WsLevelFormatter {
public:
    static const WsLevelClipFormatter& sharedFormatter();

    QString stringForObjectValue(const QVariant& amplitude) const override;
};
