/*
 * Turns entries of the user's settings into unsigned 32-bit numbers, and writes the default back
 * where no number is found. The getters go to the settings each time, so a changed entry counts at
 * the next call. The trace switches alone are kept in an atomic copy, which load() must refresh.
 */
#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "platform/base/Settings.h"

namespace xstream::preferences {

namespace {

struct Preference {
    const char* key;
    uint32_t defaultValue;
};
constexpr Preference kSwitches {"XSTREAM", 6};
constexpr Preference kTrace {"XSTREAM_TRACE", 0};
constexpr Preference kReadAhead {"XSTREAM_READAHEAD", 0};
constexpr Preference kFeederRange {"XSTREAM_FEEDERRANGE", 32768};

constexpr uint32_t kTraceReads = 1;
std::atomic<uint32_t> traceSwitches = 0;

std::optional<int64_t> storedValue(const Preference& preference)
{
    const Setting setting = settings::value(preference.key);
    if (const auto* number = std::get_if<int64_t>(&setting.value()))
        return *number;
    if (const auto* text = std::get_if<std::string>(&setting.value()))
        return std::strtoll(text->c_str(), nullptr, 10);
    // The range check keeps the conversion to int64_t defined. A NaN fails it too, and so counts
    // as no number.
    const auto* number = std::get_if<double>(&setting.value());
    return number && std::abs(*number) < 0x1p63 ? std::optional(int64_t(*number)) : std::nullopt;
}

uint32_t read(const Preference& preference)
{
    // Keeps the low 32 bits: a stored -1 is read as 4294967295.
    if (const auto value = storedValue(preference))
        return uint32_t(*value);
    settings::setValue(preference.key, preference.defaultValue);
    return preference.defaultValue;
}

}  // namespace

uint32_t switches() { return read(kSwitches); }
uint32_t readAhead() { return read(kReadAhead); }
uint32_t feederRange() { return read(kFeederRange); }

void setFeederRange(uint32_t frames)
{
    // A missing entry differs from any number, so it is written; an equal one is left alone.
    if (frames != UINT32_MAX && storedValue(kFeederRange) != frames)
        settings::setValue(kFeederRange.key, frames);
}

void load()
{
    for (const auto& preference : {kSwitches, kReadAhead, kFeederRange})
        read(preference);
    traceSwitches = read(kTrace);
}

bool tracesReads() { return (traceSwitches.load(std::memory_order_relaxed) & kTraceReads) != 0; }

}  // namespace xstream::preferences
