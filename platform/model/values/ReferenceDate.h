// Dates as property lists and archives store them: in seconds since the first day of 2001, to the millisecond.
#pragma once

#include <QDateTime>
#include <cmath>
#include <optional>

constexpr double referenceDate = 978307200;     // in seconds since the first day of 1970

inline double secondsOfDate(const QDateTime& date)
{
    return double(date.toMSecsSinceEpoch()) / 1000 - referenceDate;
}

// Nothing for a number that no date has.
inline std::optional<QDateTime> dateFromSeconds(double seconds)
{
    if (!(std::abs(seconds) < 1e12))
        return std::nullopt;
    return QDateTime::fromMSecsSinceEpoch(std::llround((seconds + referenceDate) * 1000), Qt::UTC);
}
