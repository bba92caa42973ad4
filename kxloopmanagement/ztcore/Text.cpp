/*
 * Converts case and numbers and splits texts without depending on the user's locale. ASCII takes a
 * short path; the first other byte hands the rest to appendUpperCase(), which switches the locale
 * of the calling thread for that time. Number conversion uses to_chars and from_chars, whose
 * decimal point is the same everywhere.
 */
#include "kxloopmanagement/ztcore/Text.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <clocale>
#include <cwchar>
#include <cwctype>
#include <limits>

namespace ztcore {
namespace {

bool isAscii(char c) { return static_cast<signed char>(c) >= 0; }
char upperAscii(char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; }

// Scope guard: a locale for case conversion beyond ASCII, independent of the user's language.
class Utf8Locale {
public:
    // uselocale() acts on the calling thread alone and returns its former locale. Given null, it
    // changes nothing.
    Utf8Locale() : m_before(uselocale(locale())) {}
    ~Utf8Locale() { uselocale(m_before); }
    Utf8Locale(const Utf8Locale&) = delete;
    Utf8Locale& operator=(const Utf8Locale&) = delete;

private:
    static locale_t locale()
    {
        // Created once, at the first use, and kept until the process ends.
        static const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        return utf8;  // null if the system lacks it; then the current locale is used
    }
    locale_t m_before;
};

void appendUpperCase(std::string& upper, std::string_view text)
{
    const Utf8Locale utf8;
    while (!text.empty()) {
        wchar_t character = 0;
        std::mbstate_t state {};
        const auto length = std::mbrtowc(&character, text.data(), text.size(), &state);
        // Errors are returned as (size_t)-1 and (size_t)-2, which are larger than any text. Such a
        // byte is copied as it is, and reading goes on at the next one.
        if (length == 0 || length > text.size()) {  // a zero, or no character
            upper += text.front();
            text.remove_prefix(1);
            continue;
        }
        char bytes[MB_LEN_MAX];
        state = {};
        const auto written = std::wcrtomb(bytes, wchar_t(std::towupper(wint_t(character))), &state);
        // Here, too, an error is a huge number; the character then keeps its original bytes.
        if (written <= sizeof bytes)
            upper.append(bytes, written);
        else
            upper.append(text.substr(0, length));
        text.remove_prefix(length);
    }
}

}  // namespace

std::string upperCase(std::string_view text)
{
    std::string upper;
    upper.reserve(text.size());
    size_t plain = 0;
    while (plain < text.size() && isAscii(text[plain]))
        upper += upperAscii(text[plain++]);
    if (plain < text.size())
        appendUpperCase(upper, text.substr(plain));
    return upper;
}

size_t utf16Length(std::string_view text)
{
    size_t length = 0;
    // Continuation bytes count 0, other bytes 1, and the first byte of a four-byte character 2,
    // for its surrogate pair. "é" gives 1 + 0 = 1.
    for (const char c : text)
        length += (c & 0xC0) != 0x80 ? (c & 0xF8) == 0xF0 ? 2 : 1 : 0;
    return length;
}

bool lessIgnoringCase(std::string_view a, std::string_view b) { return upperCase(a) < upperCase(b); }

std::vector<std::string_view> split(std::string_view text, char separator)
{
    std::vector<std::string_view> parts;
    // "<=" lets a separator at the end yield a last empty part: "a," gives "a" and "". An empty
    // text gives one empty part.
    for (size_t from = 0; from <= text.size();) {
        const auto end = std::min(text.find(separator, from), text.size());
        parts.push_back(text.substr(from, end - from));
        from = end + 1;
    }
    return parts;
}

std::string textOfNumber(double number, bool trimsZeros, int decimals)
{
    decimals = std::clamp(decimals, 0, 100);
    // Room for 418 characters. The longest result has a sign, 309 digits, a point and 100
    // decimals, which makes 411.
    char text[std::numeric_limits<double>::max_exponent10 + 110];
    const auto end = std::to_chars(text, std::end(text), number, std::chars_format::fixed, decimals).ptr;
    std::string_view result(text, size_t(end - text));
    // Without a point, the zeros belong to the number itself, as in "100".
    if (trimsZeros && result.find('.') != result.npos) {
        result = result.substr(0, result.find_last_not_of('0') + 1);
        if (result.ends_with('.'))
            result.remove_suffix(1);
    }
    return std::string(result);
}

double numberOfText(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n"), text.size()));
    // from_chars() does not accept a plus sign.
    if (text.starts_with('+'))
        text.remove_prefix(1);
    double number = 0;
    // On failure this leaves the number at 0.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

}  // namespace ztcore
