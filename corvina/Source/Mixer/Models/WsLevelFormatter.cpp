/*
 * Turns amplitudes into dB text; the clip variant reuses the conversion and only drops some minus
 * signs.
 */
#include "corvina/Source/Mixer/Models/WsLevelFormatter.h"

#include <cmath>

const WsLevelFormatter& WsLevelFormatter::sharedFormatter()
{
    static const WsLevelFormatter formatter;
    return formatter;
}

float WsLevelFormatter::valueTransform(float amplitude) const { return 20 * std::log10(amplitude); }

QString WsLevelFormatter::stringForDBValue(float dB) const
{
    // Negated so that NaN, the result for a negative amplitude, is empty too.
    if (!(dB > -90))
        return {};
    return QString::asprintf(dB <= -10 ? "%.0f" : "%.1f", dB);
}

QString WsLevelFormatter::stringForObjectValue(const QVariant& amplitude) const
{
    return stringForDBValue(valueTransform(amplitude.toFloat()));
}

const WsLevelClipFormatter& WsLevelClipFormatter::sharedFormatter()
{
    static const WsLevelClipFormatter formatter;
    return formatter;
}

QString WsLevelClipFormatter::stringForObjectValue(const QVariant& amplitude) const
{
    const float dB = valueTransform(amplitude.toFloat());
    // Amplitude 0.5 is about -6.02 dB and reads 6.0; -10 dB and below keep the minus.
    return stringForDBValue(dB > -10 && dB < 0 ? -dB : dB);
}
