// Abbreviates names for narrow displays. Thread-safe.
#pragma once

#include <string>
#include <string_view>

// Shortens the text to at most `maximum` characters. Removes, from the end and only as far as necessary, first spaces,
// then vowels, then other letters, and finally digits. "Electric Piano" becomes "ElectrcPn" with a maximum of nine.
std::string PnMakeShortName(std::string_view text, size_t maximum);
