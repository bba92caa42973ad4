/*
 * Holds the parts that both formats share: access to a Value, the entry points read() and write(),
 * and the conversion between UTF-8 and code points. The entry points choose a format and turn an
 * Error thrown anywhere below them into an empty result with a message. Other exceptions, such as
 * std::bad_alloc, pass through. The message is left alone on success, so callers have to look at
 * the result.
 */
#include "platform/base/plist/PropertyList.h"

#include <algorithm>
#include <bit>

#include "platform/base/plist/Formats.h"

namespace plist {

Value::Value(std::string utf8) : m_value(std::make_shared<const std::string>(std::move(utf8))) {}
Value::Value(Data data) : m_value(std::make_shared<const Data>(std::move(data))) {}
Value::Value(List list) : m_value(std::make_shared<const List>(std::move(list))) {}
Value::Value(Dictionary dictionary) : m_value(std::make_shared<const Dictionary>(std::move(dictionary))) {}

std::optional<bool> Value::boolean() const
{
    const auto* truth = std::get_if<bool>(&m_value);
    return truth ? std::optional(*truth) : std::nullopt;
}

// A real number gives nullopt, even 36.0, and so does an integer above the range of int64_t.
std::optional<int64_t> Value::integer() const
{
    const auto* number = std::get_if<int64_t>(&m_value);
    return number ? std::optional(*number) : std::nullopt;
}

// Integers beyond 2^53 may be rounded, as a double cannot hold each of them.
std::optional<double> Value::number() const
{
    return visit([]<typename T>(const T& content) -> std::optional<double> {
        if constexpr (std::is_arithmetic_v<T> && !std::same_as<T, bool>)
            return double(content);
        else
            return std::nullopt;
    });
}

const Value& Value::operator[](std::string_view key) const
{
    // Failed lookups share this one, so a chain of two keys simply ends in an empty value if the
    // first is missing.
    static const Value none;
    const auto* members = dictionary();
    if (!members)
        return none;
    const auto found = members->find(key);
    return found == members->end() ? none : found->second;
}

// The types must match as well: 1 differs from 1.0. Lists and dictionaries compare their members
// through this operator in turn.
bool Value::operator==(const Value& other) const
{
    return visit([&]<typename A>(const A& own) {
        return other.visit([&]<typename B>(const B& others) {
            if constexpr (std::same_as<A, B>)
                return own == others;
            else
                return false;
        });
    });
}

Value read(std::span<const uint8_t> bytes, std::string* error)
{
    try {
        detail::Extent().add({.bytes = bytes.size()});
        // The last digit of the header is left open. Whatever starts otherwise goes to the XML
        // reader.
        const bool isBinary =
            std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()).starts_with("bplist0");
        auto value = isBinary ? detail::readBinary(bytes) : detail::readXml(bytes);
        // This tests for an empty value, so a top value of false or 0 passes.
        detail::require(bool(value), "The file is no property list.");
        return value;
    } catch (const detail::Error& problem) {
        if (error)
            *error = problem.what();
        return {};
    }
}

Data write(const Value& value, Format format, std::string* error)
{
    try {
        auto bytes = format == Format::Binary ? detail::writeBinary(value) : detail::writeXml(value);
        // The same limit that read() puts on its input.
        detail::Extent().add({.bytes = bytes.size()});
        return bytes;
    } catch (const detail::Error& problem) {
        if (error)
            *error = problem.what();
        return {};
    }
}

namespace detail {

constexpr char32_t replacement = 0xFFFD;

static bool isCharacter(char32_t code) { return code < 0xD800 || (code >= 0xE000 && code <= 0x10FFFF); }

// The text must not be empty. At least one byte is removed, so loops that call this until nothing
// is left come to an end.
char32_t takeCharacter(std::string_view& utf8)
{
    const auto first = uint8_t(utf8.front());
    utf8.remove_prefix(1);
    const int length = std::countl_one(first);
    if (length == 0)
        return first;
    if (length == 1 || length > 4)
        return replacement;
    char32_t code = first & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        // The byte that breaks the sequence stays, as it may begin the next character: E2 41 gives
        // U+FFFD, then A.
        if (utf8.empty() || (utf8.front() & 0xC0) != 0x80)
            return replacement;
        code = code << 6 | (utf8.front() & 0x3F);
        utf8.remove_prefix(1);
    }
    // Refuses characters written longer than needed: C0 80 would decode to 0, but two bytes start
    // at 0x80.
    constexpr char32_t smallestOfLength[] {0, 0, 0x80, 0x800, 0x10000};
    return code >= smallestOfLength[length] && isCharacter(code) ? code : replacement;
}

void appendCharacter(std::string& utf8, char32_t character)
{
    const char32_t code = isCharacter(character) ? character : replacement;
    const int following = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    constexpr uint8_t marks[] {0, 0xC0, 0xE0, 0xF0};
    // For U+20AC two bytes follow: E0 | 2 gives E2, then come 82 and AC.
    utf8 += char(marks[following] | code >> 6 * following);
    for (int i = following - 1; i >= 0; --i)
        utf8 += char(0x80 | (code >> 6 * i & 0x3F));
}

}  // namespace detail

}  // namespace plist
