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

    // Keep the first character, which matters most, and digits, as a truncated number would be a different one.
    const auto drop = [&](auto isDropped) {
        for (size_t at = characters.size(); at > 1 && characters.size() > maximum; --at) {
            if (isDropped(characters[at - 1].front()))
                characters.erase(characters.begin() + std::ptrdiff_t(at - 1));
        }
    };
    drop([](char first) { return first == ' '; });
    drop([](char first) { return std::string_view("aeiouAEIOU").find(first) != std::string_view::npos; });
    drop([](char first) { return first < '0' || first > '9'; });
    std::string name;
    for (size_t i = 0; i < std::min(maximum, characters.size()); ++i)
        name += characters[i];
    return name;
}
