/*
 * Limits typed pan numbers to the range of the values instead of refusing them, and puts a plus
 * sign before positive ones.
 */
#include "corvina/Source/Mixer/Models/WsPanFormatter.h"

#include <algorithm>

const WsPanFormatter& WsPanFormatter::sharedFormatter()
{
    static const WsPanFormatter formatter;
    return formatter;
}

QString WsPanFormatter::stringForObjectValue(const QVariant& pan) const
{
    return (pan.toInt() > 0 ? "+" : "") + editingStringForObjectValue(pan);
}

QString WsPanFormatter::editingStringForObjectValue(const QVariant& pan) const { return QString::number(pan.toInt()); }

QVariant WsPanFormatter::getObjectValueForString(const QString& string) const
{
    // "100" becomes 63 and "-90" becomes -64.
    return hasLeadingNumber(string) ? QVariant(std::clamp(leadingInteger(string), -64, 63)) : QVariant();
}
