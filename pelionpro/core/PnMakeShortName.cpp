/*
 * Shortens UTF-8 text by characters, not bytes, so that none is cut in half.
 */
#include "pelionpro/core/PnMakeShortName.h"

#include <vector>

std::string PnMakeShortName(std::string_view text, size_t maximum)
{
    // Where each character begins, and the end.
    std::vector<size_t> places;
    for (size_t at = 0; at <= text.size(); ++at) {
        // Bytes of the form 10xxxxxx continue a character. "Aé" gives the places 0, 1 and 3: one
        // more than it has characters.
        if (at == text.size() || (text[at] & 0xC0) != 0x80)
            places.push_back(at);
    }
    if (places.size() <= maximum + 1)
        return std::string(text);
    if (maximum <= 1)
        return std::string(text.substr(0, places[maximum]));
    auto name = text.substr(0, places[maximum - 1]);
    while (name.ends_with(' '))
        name.remove_suffix(1);
    return std::string(name) + "\u2026";
}
