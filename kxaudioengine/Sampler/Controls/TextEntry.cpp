/*
 * Finds the control position that a typed text means by formatting the positions one after the
 * other and comparing the texts. An equal text ends the search at once; meanwhile the nearest
 * number and the shortest containing text are remembered as second and third choice. No inverse of
 * the formatting is needed, but each search can call `textOf` for the whole range.
 */
#include "kxaudioengine/Sampler/Controls/TextEntry.h"

#include <strings.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr auto kDigits = "0123456789";

// Returns nullopt if the text is anything but a number. A comma is a decimal point if there is no other.
std::optional<double> numberOf(std::string text)
{
    if (text.find('.') == std::string::npos)
        std::ranges::replace(text, ',', '.');
    char* end = nullptr;
    const double number = std::strtod(text.c_str(), &end);
    // Rejects what strtod would accept as well, such as "inf", "nan", exponents, hexadecimal
    // numbers and leading blanks.
    const bool hasOnlyDigits = text.find_first_not_of("+-.0123456789") == std::string::npos;
    return hasOnlyDigits && !text.empty() && *end == 0 ? std::optional(number) : std::nullopt;
}

// Returns the number of digits before the decimal point.
size_t numWholeDigits(const std::string& text)
{
    return std::min(text.find_first_of(".,"), text.size()) - std::min(text.find_first_of(kDigits), text.size());
}

bool containsIgnoringCase(const std::string& text, const std::string& part)
{
    // The characters are compared as unsigned, since std::tolower is undefined for negative
    // values.
    const auto found = std::ranges::search(
        text, part, [](unsigned char a, unsigned char b) { return std::tolower(a) == std::tolower(b); });
    return !found.empty();
}

// False for a lone sign, which would be found in any negative value.
bool hasLetterOrDigit(const std::string& text)
{
    // Bytes from 0x80 on belong to non-ASCII characters in UTF-8 and count as letters.
    return std::ranges::any_of(text, [](unsigned char byte) { return std::isalnum(byte) || byte >= 0x80; });
}

}  // namespace

std::optional<Long> positionOfText(const std::string& entry, Long limit,
                                   const std::function<std::string(Long)>& textOf)
{
    const auto number = numberOf(entry);
    const bool canBePart = hasLetterOrDigit(entry);
    std::optional<Long> nearest;
    double distance = 0;
    std::optional<Long> containing;
    size_t length = 0;
    for (Long position = 0; position <= limit; ++position) {
        const auto text = textOf(position);
        if (strcasecmp(text.c_str(), entry.c_str()) == 0)
            return position;
        if (const auto candidate = number ? numberOf(text) : std::nullopt) {
            // With equal distances the lowest position stays.
            if (!nearest || std::abs(*candidate - *number) < distance) {
                nearest = position;
                distance = std::abs(*candidate - *number);
            }
            continue;
        }
        const bool hasSign = text.find('-') != std::string::npos && entry.find('-') == std::string::npos;
        // A typed number must agree in sign and digits before it may match part of a text: 5 does
        // not find "+/- 50", but 50 does.
        const bool fits = canBePart && (!number || (!hasSign && numWholeDigits(text) == numWholeDigits(entry)));
        if (fits && containsIgnoringCase(text, entry) && (!containing || text.size() < length)) {
            containing = position;
            length = text.size();
        }
    }
    // Empty if neither kind was found, for example for an empty entry when no text is empty.
    return nearest ? nearest : containing;
}
