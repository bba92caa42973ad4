// Formats signal levels (amplitudes, 1 is full scale) in dB. They cannot be typed.
#pragma once

#include "platform/model/values/Formatter.h"

class WsLevelFormatter : public Formatter {
public:
    static const WsLevelFormatter& sharedFormatter();

    // The level in dB.
    float valueTransform(float amplitude) const;
    // Empty below -90 dB, which counts as silence.
    QString stringForDBValue(float dB) const;
    QString stringForObjectValue(const QVariant& amplitude) const override;
};

// For the display of clipped levels. Levels up to 10 dB below full scale are shown without a sign: the colour tells
// them from levels above full scale.
class WsLevelClipFormatter : public WsLevelFormatter {
public:
    static const WsLevelClipFormatter& sharedFormatter();

    QString stringForObjectValue(const QVariant& amplitude) const override;
};
