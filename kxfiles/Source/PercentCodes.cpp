/*
 * Converts paths byte by byte to and from the form they have in URLs, so UTF-8 text becomes one
 * code per byte.
 */
#include "kxfiles/Source/PercentCodes.h"

#include <cstdint>

inline namespace kxfiles {

std::string withPercentCodes(std::string_view path)
{
    constexpr std::string_view kPlain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789/-_.~";
    constexpr std::string_view kDigits = "0123456789ABCDEF";
    std::string text;
    for (const char c : path) {
        if (kPlain.find(c) != kPlain.npos)
            text += c;
        else
            text += {'%', kDigits[uint8_t(c) >> 4], kDigits[c & 15]};
    }
    return text;
}

std::optional<std::string> withoutPercentCodes(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            result += text[i];
            continue;
        }
        // At the end of the text this gives fewer than two digits, which the next line refuses.
        const auto digits = std::string(text.substr(i + 1, 2));
        if (digits.size() != 2 || digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos)
            return std::nullopt;
        result += static_cast<char>(std::stoi(digits, nullptr, 16));
        // The loop's own step passes the third character of the code.
        i += 2;
    }
    return result.find('\0') == std::string::npos ? std::optional(result) : std::nullopt;
}

}  // namespace kxfiles
