/*
 * Makes foreign names fit for one line of text by replacing byte sequences in UTF-8. For a
 * sentence, the name is first cut to a number of characters, then put in one line, and its quotes
 * are exchanged last.
 */
#include "platform/base/InOneLine.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>

namespace {

void replaceAll(std::string& text, std::initializer_list<std::string_view> signs, std::string_view replacement)
{
    for (const auto sign : signs)
        for (size_t at = 0; (at = text.find(sign, at)) != std::string::npos; at += replacement.size())
            text.replace(at, sign.size(), replacement);
}

// Bytes of the form 10xxxxxx continue a character in UTF-8.
bool beginsCharacter(char byte) { return (uint8_t(byte) & 0xC0) != 0x80; }

}  // namespace

std::string inOneLine(std::string name)
{
    // Invisible signs that turn the direction of writing would also turn the text around the name.
    replaceAll(name,
        {"\u202A", "\u202B", "\u202C", "\u202D", "\u202E", "\u2066", "\u2067", "\u2068", "\u2069"}, "");
    replaceAll(name, {"\u2028", "\u2029", "\u0085"}, " ");
    std::ranges::replace_if(name, [](char sign) { return uint8_t(sign) < ' ' || sign == 0x7F; }, ' ');
    return name;
}

std::string nameInText(std::string name, size_t mostCharacters)
{
    size_t characters = 0;
    // Stops at the first byte of the character after the last allowed one, so the cut never splits
    // a character.
    const auto end =
        std::ranges::find_if(name, [&](char byte) { return beginsCharacter(byte) && ++characters > mostCharacters; });
    if (end != name.end())
        name.replace(end, name.end(), "…");
    name = inOneLine(std::move(name));
    replaceAll(name, {"\"", "“", "”", "„", "«", "»"}, "'");
    return name;
}
