#include "pelionpro/core/PnMakeShortName.h"

#include <algorithm>
#include <vector>

std::string PnMakeShortName(std::string_view text, size_t maximum)
{
    std::vector<std::string_view> characters;
    for (size_t begin = 0, end = 1; begin < text.size(); begin = end++) {
        while (end < text.size() && (text[end] & 0xC0) == 0x80)
            ++end;
        characters.push_back(text.substr(begin, end - begin));
    }

    // Keep the first character, which matters most, and numbers with their signs, as others would mean something else.
    const auto isDigit = [](char character) { return character >= '0' && character <= '9'; };
    const auto isInNumber = [&](std::string_view character) {
        const auto at = size_t(character.data() - text.data());
        const bool isSign = character == "+" || character == "-";
        return isDigit(text[at]) || (isSign && text[at - 1] == ' ' && at + 1 < text.size() && isDigit(text[at + 1]));
    };
    const auto drop = [&](auto isDropped) {
        for (size_t at = characters.size(); at > 1 && characters.size() > maximum; --at) {
            if (isDropped(characters[at - 1]))
                characters.erase(characters.begin() + std::ptrdiff_t(at - 1));
        }
    };
    drop([](auto character) { return character == " "; });
    drop([](auto character) { return std::string_view("aeiouAEIOU").find(character) != std::string_view::npos; });
    drop([&](auto character) { return !isInNumber(character); });
    std::string name;
    for (size_t i = 0; i < std::min(maximum, characters.size()); ++i)
        name += characters[i];
    return name;
}
