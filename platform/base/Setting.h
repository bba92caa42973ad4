// One stored setting: empty, a boolean, a number, a string, a list or a dictionary.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

class Setting {
public:
    using List = std::vector<Setting>;
    using Dictionary = std::map<std::string, Setting, std::less<>>;

    Setting();
    Setting(bool value);
    template <std::integral T>
    Setting(T value) : m_value(static_cast<int64_t>(value))
    {
    }
    template <std::floating_point T>
    Setting(T value) : m_value(static_cast<double>(value))
    {
    }
    Setting(std::string value);
    Setting(std::string_view value);
    Setting(const char* value);
    Setting(List value);
    Setting(Dictionary value);

    // Return `fallback` if the setting is missing or has another type. Booleans, numbers and strings that contain one
    // ("12", "0.5", "YES", "true") are converted; a number outside the range of int counts as missing.
    bool toBool(bool fallback = false) const;
    int toInt(int fallback = 0) const;
    int64_t toInt64(int64_t fallback = 0) const;
    double toDouble(double fallback = 0) const;
    std::string toString(std::string_view fallback = {}) const;

    // The list or dictionary; empty if the setting has another type.
    const List& list() const;
    const Dictionary& dictionary() const;
    // The dictionary's value for `key`, or an empty setting.
    const Setting& operator[](std::string_view key) const;

    bool isNone() const { return std::holds_alternative<std::monostate>(m_value); }
    bool isDictionary() const { return std::holds_alternative<Dictionary>(m_value); }

    // For code that converts settings to other formats.
    using Value = std::variant<std::monostate, bool, int64_t, double, std::string, List, Dictionary>;
    const Value& value() const { return m_value; }

    friend bool operator==(const Setting& a, const Setting& b);

private:
    Value m_value;
};
