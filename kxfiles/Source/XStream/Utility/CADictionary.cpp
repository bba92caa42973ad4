/*
 * Looks up tags by key and converts between the kinds of number. The typed getters build on
 * GetValue(), whose null for a missing key std::get_if passes on as null. Numbers are stored as
 * int64_t or double, and the narrower getters go through the wider ones.
 */
#include "kxfiles/Source/XStream/Utility/CADictionary.h"

#include <algorithm>
#include <cmath>

const CADictionary::Value* CADictionary::GetValue(std::string_view key) const
{
    const auto entry = m_entries.find(key);
    return entry == m_entries.end() ? nullptr : &entry->second;
}

std::optional<bool> CADictionary::GetBool(std::string_view key) const
{
    if (const auto* value = std::get_if<bool>(GetValue(key)))
        return *value;
    // Clamping in GetSInt32() keeps large numbers true: 0x100000000 becomes INT32_MAX, where
    // cutting it to 32 bits would give 0. A fraction is dropped first, so 0.5 is false.
    const auto number = GetSInt32(key);
    return number ? std::optional(*number != 0) : std::nullopt;
}

std::optional<int32_t> CADictionary::GetSInt32(std::string_view key) const
{
    const auto number = GetSInt64(key);
    // 3000000000 becomes 2147483647.
    return number ? std::optional(int32_t(std::clamp<int64_t>(*number, INT32_MIN, INT32_MAX))) : std::nullopt;
}

std::optional<int64_t> CADictionary::GetSInt64(std::string_view key) const
{
    if (const auto* value = std::get_if<int64_t>(GetValue(key)))
        return *value;
    const auto* value = std::get_if<double>(GetValue(key));
    // Converting a double beyond the range of int64_t is undefined, so such values give nothing,
    // as does NaN. Others are cut towards zero: -2.7 gives -2.
    return value && std::abs(*value) < 0x1p63 ? std::optional(int64_t(*value)) : std::nullopt;
}

std::optional<float> CADictionary::GetFloat32(std::string_view key) const { return GetFloat64(key); }

std::optional<double> CADictionary::GetFloat64(std::string_view key) const
{
    if (const auto* value = std::get_if<double>(GetValue(key)))
        return *value;
    return GetSInt64(key);
}

const std::string* CADictionary::GetString(std::string_view key) const
{
    return std::get_if<std::string>(GetValue(key));
}

const CADictionary::Array* CADictionary::GetArray(std::string_view key) const
{
    return std::get_if<Array>(GetValue(key));
}

const CADictionary* CADictionary::GetDictionary(std::string_view key) const
{
    return std::get_if<CADictionary>(GetValue(key));
}

const CADictionary::Data* CADictionary::GetData(std::string_view key) const { return std::get_if<Data>(GetValue(key)); }

void CADictionary::SetValue(std::string_view key, Value value)
{
    // Map nodes stay in place, so pointers handed out for other keys remain valid.
    m_entries.insert_or_assign(std::string(key), std::move(value));
}

void CADictionary::SetSInt64(std::string_view key, int64_t value) { SetValue(key, value); }

void CADictionary::SetFloat64(std::string_view key, double value) { SetValue(key, value); }

float CANumber::GetFixed32() const
{
    // Widened first, as the magnitude of INT32_MIN does not fit 32 bits; the mask then makes it 0.
    // -98304 has magnitude 0x18000 and gives -1.5.
    const auto magnitude = std::abs(int64_t(m_value)) & INT32_MAX;
    return std::copysign(float(magnitude) / 0x1p16F, float(m_value));
}
