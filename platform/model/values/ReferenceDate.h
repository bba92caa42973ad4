// Dates in property lists and archives: seconds since 1 January 2001, accurate to the millisecond.
#pragma once

#include <QDateTime>
#include <cmath>
#include <optional>

#include "platform/base/plist/PropertyList.h"

inline double secondsOfDate(const QDateTime& date)
{
    return double(date.toMSecsSinceEpoch()) / 1000 - plist::Date::epoch;
}

// Returns nullopt if the number is out of range.
inline std::optional<QDateTime> dateFromSeconds(double seconds)
{
    if (!plist::Date {seconds}.isInRange())
        return std::nullopt;
    return QDateTime::fromMSecsSinceEpoch(std::llround((seconds + plist::Date::epoch) * 1000), Qt::UTC);
}
