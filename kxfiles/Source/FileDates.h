// Dates as older files and records store them: seconds since 1 January 1904, in 32 bits.
#pragma once

#include <cstdint>
#include <ctime>

constexpr int64_t kSecondsFrom1904To1970 = 2082844800;

// In UTC.
constexpr uint32_t fileDateOf(time_t time) { return uint32_t(time + kSecondsFrom1904To1970); }

// ---- Offered: Corvina does not call these ----

// Adds the offset that the machine's time zone had at that moment.
inline uint32_t ConvertUTCToLocalTime(uint32_t date)
{
    const time_t time = date - kSecondsFrom1904To1970;
    tm local {};
    return localtime_r(&time, &local) ? uint32_t(date + local.tm_gmtoff) : date;
}
