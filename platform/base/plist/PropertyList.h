// Property lists: trees of plain values in definition files, archives and file records, in the standard binary and XML
// formats. The reader is safe for untrusted input: it limits nesting and size as LargestSizes.h says. Thread-safe.
// Application code uses the same with QVariant: platform/model/archives/PropertyList.h.
//
//     const auto bytes = plist::write(plist::Dictionary {{"name", "Kick"}, {"key", 36}}, plist::Format::Binary);
//     const auto record = plist::read(bytes);
//     if (const std::string* name = record["name"].text()) ...
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace plist {

enum class Format { Xml = 100, Binary = 200 };

class Value;
using Data = std::vector<uint8_t>;
using List = std::vector<Value>;
using Dictionary = std::map<std::string, Value, std::less<>>;

struct Date {
    static constexpr double epoch = 978307200;  // 1 January 2001 as Unix time
    double seconds = 0;                         // since the epoch

    bool isInRange() const { return seconds > -1e12 && seconds < 1e12; }
    bool operator==(const Date&) const = default;
};

// A reference from one object of a keyed archive to another; nothing else uses it.
struct Uid {
    uint32_t index = 0;
    bool operator==(const Uid&) const = default;
};

// One value, or empty. Immutable, so copies share their strings, data and members.
class Value {
public:
    Value() = default;
    template <std::integral T>
    Value(T number)
    {
        if constexpr (std::same_as<T, bool>)
            m_value = number;
        else if (number > 0 && int64_t(number) < 0)
            m_value = uint64_t(number);
        else
            m_value = int64_t(number);
    }
    Value(float number) : m_value(number) {}  // stored in four bytes in the binary format; read back as a double
    Value(double number) : m_value(number) {}
    Value(Date date) : m_value(date) {}
    Value(Uid uid) : m_value(uid) {}
    Value(std::string utf8);
    Value(const char* utf8) : Value(std::string(utf8)) {}
    Value(Data data);
    Value(List list);
    Value(Dictionary dictionary);

    // False if empty.
    explicit operator bool() const { return m_value.index() != 0; }

    // These return nullopt or null if the value has another type. Pointers are valid as long as any copy of the value
    // exists.
    std::optional<bool> boolean() const;
    std::optional<int64_t> integer() const;
    std::optional<double> number() const;  // integers too
    const std::string* text() const { return shared<std::string>(); }
    const Data* data() const { return shared<Data>(); }
    const List* list() const { return shared<List>(); }
    const Dictionary* dictionary() const { return shared<Dictionary>(); }
    // The dictionary's member; empty if there is none.
    const Value& operator[](std::string_view key) const;

    // Calls the visitor with what is stored: std::monostate, bool, int64_t, uint64_t (only above the range of int64_t),
    // float, double, Date, Uid, std::string, Data, List or Dictionary.
    decltype(auto) visit(auto&& visitor) const
    {
        return std::visit([&](const auto& stored) -> decltype(auto) { return visitor(contentOf(stored)); }, m_value);
    }

    bool operator==(const Value& other) const;

private:
    template <typename T>
    using Shared = std::shared_ptr<const T>;

    template <typename T>
    static const T& contentOf(const T& stored)
    {
        return stored;
    }
    template <typename T>
    static const T& contentOf(const Shared<T>& stored)
    {
        return *stored;
    }
    template <typename T>
    const T* shared() const
    {
        const auto* stored = std::get_if<Shared<T>>(&m_value);
        return stored ? stored->get() : nullptr;
    }

    std::variant<std::monostate, bool, int64_t, uint64_t, float, double, Date, Uid, Shared<std::string>, Shared<Data>,
        Shared<List>, Shared<Dictionary>>
        m_value;
};

// Parses either format. Returns an empty value, with the reason in `error`, if the bytes are damaged or exceed a limit.
Value read(std::span<const uint8_t> bytes, std::string* error = nullptr);

// Serialises a value; equal values give equal bytes. Returns empty data, with the reason in `error`, if the value
// exceeds a limit or contains an empty value. Characters that XML cannot represent are dropped in that format.
Data write(const Value& value, Format format, std::string* error = nullptr);

}  // namespace plist
