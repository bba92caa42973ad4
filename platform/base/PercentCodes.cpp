/*
 * Turns bytes into three-character codes of a percent sign and two hexadecimal digits, and back;
 * both decoders rely on one helper that recognises a code, so they agree on what counts as one.
 */
#include "platform/base/PercentCodes.h"

#include <cstdint>

namespace {

constexpr std::string_view kDigits = "0123456789ABCDEF";

bool isLetterOrDigit(char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

std::optional<size_t> valueOfDigit(char c)
{
    // The table has only capitals, so "a" to "f" are raised first, and "%2f" decodes like "%2F".
    const auto value = kDigits.find(c >= 'a' && c <= 'f' ? char(c - 'a' + 'A') : c);
    return value != kDigits.npos ? std::optional(value) : std::nullopt;
}

// The byte that the text's first three characters stand for; nullopt when they are no code.
std::optional<char> leadingCode(std::string_view text)
{
    if (text.size() < 3 || text.front() != '%')
        return std::nullopt;
    const auto high = valueOfDigit(text[1]), low = valueOfDigit(text[2]);
    // For "%2F", high is 2 and low is 15, so 2 << 4 | 15 gives 47, the slash.
    return high && low ? std::optional(static_cast<char>(*high << 4 | *low)) : std::nullopt;
}

}  // namespace

std::string withPercentCodes(std::string_view text, std::string_view plain)
{
    std::string result;
    for (const char c : text) {
        if (isLetterOrDigit(c) || plain.find(c) != plain.npos)
            result += c;
        else
            result += {'%', kDigits[uint8_t(c) >> 4], kDigits[c & 15]};
    }
    return result;
}

std::string withoutPercentCodes(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        const auto code = leadingCode(text);
        result += code.value_or(text.front());
        // A "%" that starts no code moves on by one character only, so "%%41" becomes "%A".
        text.remove_prefix(code ? 3 : 1);
    }
    return result;
}

std::optional<std::string> pathWithoutPercentCodes(std::string_view text)
{
    // Going on behind the whole code keeps its digits from being taken for a new one: in "%2541",
    // only "%25" is checked.
    for (auto at = text.find('%'); at != text.npos; at = text.find('%', at + 3))
        if (leadingCode(text.substr(at)).value_or('\0') == '\0')
            return std::nullopt;
    return text.find('\0') == text.npos ? std::optional(withoutPercentCodes(text)) : std::nullopt;
}
