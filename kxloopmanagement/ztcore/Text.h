// Texts compared without regard to case. UTF-8; bytes that are none, as file names may have, stay as they are. From any
// thread.
#pragma once

#include <string>
#include <string_view>

namespace ztcore {

// The text in capitals, to compare or to sort by.
std::string upperCase(std::string_view text);

// How long the text is for rules that count characters: in units of UTF-16.
size_t utf16Length(std::string_view text);

// For sorting: "bass" stands before "Drums".
bool lessIgnoringCase(std::string_view a, std::string_view b);

}  // namespace ztcore
