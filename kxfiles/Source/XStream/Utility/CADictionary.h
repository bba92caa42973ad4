// A dictionary for the tags of a file. Texts are UTF-8.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

class CADictionary {
public:
    struct Value;
    using Array = std::vector<Value>;
    using Data = std::vector<uint8_t>;
    using Entries = std::map<std::string, Value, std::less<>>;

    bool ContainsKey(std::string_view key) const { return GetValue(key) != nullptr; }
    const Entries& GetKeysAndValues() const { return m_entries; }

    // Each returns null, or nothing, when the key is missing or its value is of another kind. Any number is read as any
    // other, and as a truth value.
    const Value* GetValue(std::string_view key) const;
    std::optional<int32_t> GetSInt32(std::string_view key) const;
    std::optional<int64_t> GetSInt64(std::string_view key) const;
    const std::string* GetString(std::string_view key) const;
    const Data* GetData(std::string_view key) const;

    // These replace an existing value.
    void SetValue(std::string_view key, Value value);
    void SetSInt32(std::string_view key, int32_t value) { SetSInt64(key, value); }
    void SetSInt64(std::string_view key, int64_t value);

    // ---- Offered: Corvina does not call these ----

    size_t GetCount() const { return m_entries.size(); }
    std::optional<bool> GetBool(std::string_view key) const;
    std::optional<float> GetFloat32(std::string_view key) const;
    std::optional<double> GetFloat64(std::string_view key) const;
    const Array* GetArray(std::string_view key) const;
    const CADictionary* GetDictionary(std::string_view key) const;
    void SetFloat32(std::string_view key, float value) { SetFloat64(key, value); }
    void SetFloat64(std::string_view key, double value);

private:
    Entries m_entries;
};

struct CADictionary::Value : std::variant<bool, int64_t, double, std::string, Array, CADictionary, Data> {
    using variant::variant;
};

class CANumber {
public:
    explicit CANumber(int32_t value) : m_value(value) {}

    // ---- Offered: Corvina does not call these ----

    // The number as 16.16 fixed point with sign and magnitude.
    float GetFixed32() const;

private:
    int32_t m_value;
};
