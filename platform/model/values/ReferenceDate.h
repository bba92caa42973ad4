// Dates in property lists and archives: seconds since 1 January 2001, accurate to the millisecond.
#pragma once

#include <QDateTime>
#include <cmath>
#include <optional>

constexpr double referenceDate = 978307200;     // 1 January 2001 as Unix time

inline double secondsOfDate(const QDateTime& date)
{
    return double(date.toMSecsSinceEpoch()) / 1000 - referenceDate;
}

// Returns nullopt if the number is out of range.
inline std::optional<QDateTime> dateFromSeconds(double seconds)
{
    if (!(std::abs(seconds) < 1e12))
        return std::nullopt;
    return QDateTime::fromMSecsSinceEpoch(std::llround((seconds + referenceDate) * 1000), Qt::UTC);
}
