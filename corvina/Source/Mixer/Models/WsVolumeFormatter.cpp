/*
 * Converts volumes to dB texts and back through two virtual steps, stringForDBValue() and
 * dbValueForString(). The methods for object values call these steps, so a subclass that changes
 * them changes the display and the parsing without repeating the conversion.
 */
#include "corvina/Source/Mixer/Models/WsVolumeFormatter.h"

#include "pelionpro/core/Strips/PnEvent.h"

namespace {

const QString minusInfinity = QStringLiteral("-\u221E");
constexpr float silence = -144;  // dB

}  // namespace

const WsVolumeFormatter& WsVolumeFormatter::sharedFormatter()
{
    static const WsVolumeFormatter formatter;
    return formatter;
}

float WsVolumeFormatter::valueTransform(qint32 volume) const { return PnEvent_AutomationVolumeToDb(volume); }

qint32 WsVolumeFormatter::inverseValueTransform(float dB) const { return PnEvent_AutomationDbToVolume(dB); }

QString WsVolumeFormatter::stringForDBValue(float dB) const
{
    // Without this case, the forced sign below would give "+0.0".
    if (dB == 0)
        return QStringLiteral("0.0");
    // The limit lies slightly above `silence`, so a small rounding error in the conversion still
    // counts as silence.
    return dB <= -143.9 ? minusInfinity : QString::asprintf("%+.1f", dB);
}

std::optional<float> WsVolumeFormatter::dbValueForString(const QString& string) const
{
    const auto text = string.trimmed();
    // These texts have no digits, so they must be recognised before the search for a number.
    if (text == minusInfinity || text.compare(QLatin1StringView("-inf"), Qt::CaseInsensitive) == 0)
        return silence;
    return hasLeadingNumber(text) ? std::optional(float(leadingNumber(text))) : std::nullopt;
}

QString WsVolumeFormatter::stringForObjectValue(const QVariant& volume) const
{
    return stringForDBValue(valueTransform(volume.toInt()));
}

QVariant WsVolumeFormatter::getObjectValueForString(const QString& string) const
{
    const auto dB = dbValueForString(string);
    return dB ? QVariant(inverseValueTransform(*dB)) : QVariant();
}

const WsVolumeParameterFormatter& WsVolumeParameterFormatter::sharedFormatter()
{
    static const WsVolumeParameterFormatter formatter;
    return formatter;
}

QString WsVolumeParameterFormatter::stringForDBValue(float dB) const
{
    if (dB == 0)
        return QStringLiteral("0.0 dB");
    // Values turn into -∞ earlier than in the base class: -140 is "-140.0" there, but -∞ here.
    return dB <= -139.9 ? minusInfinity : QString::asprintf("%+.1f dB", dB);
}

std::optional<float> WsVolumeParameterFormatter::dbValueForString(const QString& string) const
{
    return WsVolumeFormatter::dbValueForString(QString(string).remove("dB").remove(' '));
}

const WsChannelStripVolumeFormatter& WsChannelStripVolumeFormatter::sharedFormatter()
{
    static const WsChannelStripVolumeFormatter formatter;
    return formatter;
}

QString WsChannelStripVolumeFormatter::stringForDBValue(float dB) const
{
    if (dB == 0)
        return QStringLiteral("0.0");
    // The bound of -30.01 lets a value through that misses -30 by a rounding error. -12.5 becomes
    // "12.5", while -9 keeps its sign as "-9.0".
    if (dB > -30.01 && dB <= -10)
        return QString::asprintf("%.1f", -dB);
    return dB <= -139.9 ? minusInfinity : QString::asprintf("%+.1f", dB);
}

std::optional<float> WsChannelStripVolumeFormatter::dbValueForString(const QString& string) const
{
    const auto dB = WsVolumeFormatter::dbValueForString(string);
    // "12" becomes -12, but "+12" stays 12 and "5" stays 5. An empty optional compares as less
    // than 10, so it is passed on unchanged.
    return dB >= 10 && dB <= 30 && !string.contains('+') ? -*dB : dB;
}

QString WsChannelStripVolumeFormatter::editingStringForObjectValue(const QVariant& volume) const
{
    // Editing starts from the base class's text, which has the sign: -12 dB is shown as "12.0" but
    // edited as "-12.0".
    return WsVolumeFormatter::stringForDBValue(valueTransform(volume.toInt()));
}
