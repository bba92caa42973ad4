/*
 * Converts a stored setting to the type that the caller asks for. Booleans and doubles are
 * obtained through numberIn(), whose nullopt turns into the caller's fallback; toInt() builds on
 * toInt64(), which reads whole numbers directly. Lookups of something missing return references to
 * static empty objects, so they can be chained without checks, as in setting["a"]["b"].
 */
#include "platform/base/Setting.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

namespace {

std::optional<double> numberIn(const std::string& text)
{
    if (text == "YES" || text == "true")
        return 1;
    if (text == "NO" || text == "false")
        return 0;
    double number = 0;
    const auto* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    // The number must fill the whole text: "12" is accepted, but "12 dB", " 12" and an empty
    // string are not.
    if (result.ec != std::errc() || result.ptr != end)
        return std::nullopt;
    return number;
}

std::optional<double> numberIn(const Setting& setting)
{
    if (const auto* flag = std::get_if<bool>(&setting.value()))
        return *flag ? 1 : 0;
    // A double is exact only up to 2^53, which is why toInt64() does not take this way for whole
    // numbers.
    if (const auto* whole = std::get_if<int64_t>(&setting.value()))
        return static_cast<double>(*whole);
    if (const auto* number = std::get_if<double>(&setting.value()))
        return *number;
    if (const auto* text = std::get_if<std::string>(&setting.value()))
        return numberIn(*text);
    return std::nullopt;
}

template <typename T>
std::string textOf(T number)
{
    char text[64];
    // to_chars() writes the shortest text that reads back as the same number, at most 24
    // characters for a double, so it always fits.
    return std::string(text, std::to_chars(text, text + sizeof text, number).ptr);
}

}  // namespace

Setting::Setting() = default;
Setting::Setting(bool value) : m_value(value) {}
Setting::Setting(std::string value) : m_value(std::move(value)) {}
Setting::Setting(std::string_view value) : m_value(std::string(value)) {}
Setting::Setting(const char* value) : m_value(std::string(value)) {}
Setting::Setting(List value) : m_value(std::move(value)) {}
Setting::Setting(Dictionary value) : m_value(std::move(value)) {}

bool Setting::toBool(bool fallback) const
{
    const auto number = numberIn(*this);
    return number ? *number != 0 : fallback;
}

int Setting::toInt(int fallback) const
{
    const int64_t number = toInt64(fallback);
    // Checked before the cast, which would cut off the upper bits: 3,000,000,000 gives the
    // fallback, not a negative number.
    const bool fits = number >= std::numeric_limits<int>::min() && number <= std::numeric_limits<int>::max();
    return fits ? static_cast<int>(number) : fallback;
}

int64_t Setting::toInt64(int64_t fallback) const
{
    if (const auto* whole = std::get_if<int64_t>(&m_value))
        return *whole;
    const auto number = numberIn(*this);
    constexpr double limit = 9223372036854775808.0;  // 2^63
    // The upper comparison is strict because 2^63 itself no longer fits, while -2^63 does. NaN
    // fails both comparisons and gives the fallback. Fractions are cut off towards zero: "-2.7"
    // gives -2.
    return number && *number >= -limit && *number < limit ? static_cast<int64_t>(*number) : fallback;
}

double Setting::toDouble(double fallback) const { return numberIn(*this).value_or(fallback); }

std::string Setting::toString(std::string_view fallback) const
{
    if (const auto* text = std::get_if<std::string>(&m_value))
        return *text;
    // numberIn() can read these texts back as numbers.
    if (const auto* flag = std::get_if<bool>(&m_value))
        return *flag ? "1" : "0";
    if (const auto* whole = std::get_if<int64_t>(&m_value))
        return textOf(*whole);
    if (const auto* number = std::get_if<double>(&m_value))
        return textOf(*number);
    return std::string(fallback);
}

const Setting::List& Setting::list() const
{
    // Static, as the caller gets a reference that must outlive this call.
    static const List none;
    const auto* found = std::get_if<List>(&m_value);
    return found ? *found : none;
}

const Setting::Dictionary& Setting::dictionary() const
{
    static const Dictionary none;
    const auto* found = std::get_if<Dictionary>(&m_value);
    return found ? *found : none;
}

const Setting& Setting::operator[](std::string_view key) const
{
    static const Setting none;
    const auto& all = dictionary();
    const auto found = all.find(key);
    return found == all.end() ? none : found->second;
}

// The types must match as well: a stored 1, 1.0 and true are all different.
bool operator==(const Setting& a, const Setting& b) { return a.m_value == b.m_value; }
