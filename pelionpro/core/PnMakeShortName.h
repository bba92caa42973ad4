// Shorter forms of names for narrow places. Any thread.
#pragma once

#include <string>
#include <string_view>

// The text in at most so many characters: without as many of its blanks and then of its vowels as need be, from the end
// on, then of its other letters, and of its digits only if that is not enough. "Electric Piano" is "ElectrcPn" in nine.
std::string PnMakeShortName(std::string_view text, size_t maximum);
