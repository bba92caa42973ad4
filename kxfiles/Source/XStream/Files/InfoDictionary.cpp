/*
 * Converts raw bytes and numbers from sound files into UTF-8 texts and stores them in an info
 * dictionary. Byte fields are cut at their first zero before they are decoded, and bytes that
 * cannot be decoded become an empty text, which the functions that fill the dictionary ignore.
 */
#include "kxfiles/Source/XStream/Files/InfoDictionary.h"

#include <iomanip>
#include <locale>
#include <sstream>

#include "platform/base/TextEncoding.h"

namespace xstream::info {

namespace {

std::locale userLocale()
try {
    return std::locale("");
} catch (const std::runtime_error&) {
    return std::locale::classic();  // the environment names one that is not installed
}

}  // namespace

std::string_view untilZero(std::span<const uint8_t> data)
{
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    return text.substr(0, text.find('\0'));
}

std::string legacyText(std::span<const uint8_t> data) { return decodeLegacyText(untilZero(data)).value_or(""); }

std::string markerName(std::span<const uint8_t> data, const char* oldEncoding)
{
    constexpr size_t kLongestName = 1024;
    // The search for the zero covers at most 1025 bytes, so a long string without an end costs
    // little.
    const auto text = untilZero(data.first(std::min(data.size(), kLongestName + 1)));
    const auto name = firstCharacters(text, kLongestName);
    auto decoded = decodeText(name, "UTF-8");
    return decoded ? *decoded : decodeText(name, oldEncoding).value_or("");
}

void SetText(CADictionary& dictionary, std::string_view key, std::string text)
{
    if (!text.empty())
        dictionary.SetValue(key, std::move(text));
}

void AppendComment(CADictionary& dictionary, std::string text)
{
    // Each comment copies those before it, so their number must be limited.
    constexpr size_t kEnoughComments = 65536;
    if (!dictionary.ContainsKey(kComments))
        return SetText(dictionary, kComments, std::move(text));
    // Only the old text is measured, so the last comment accepted may carry the total beyond the
    // limit. Later ones are dropped.
    if (const auto* old = dictionary.GetString(kComments); old && !text.empty() && old->size() < kEnoughComments)
        dictionary.SetValue(kComments, *old + "\n\n" + text);
}

std::string formatDecimal(double number)
{
    constexpr int kDecimals = 3;
    std::ostringstream stream;
    stream.imbue(userLocale());
    stream << std::fixed << std::setprecision(kDecimals) << number;
    std::string text = stream.str();
    const char point = std::use_facet<std::numpunct<char>>(stream.getloc()).decimal_point();
    // The decimal point stops the erasing, so 100.000 becomes "100." and then 100, not 1; 120.500
    // becomes 120.5.
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with(point))
        text.pop_back();
    return text;
}

}  // namespace xstream::info
