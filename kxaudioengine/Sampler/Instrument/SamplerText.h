// The texts in a sampler's records. There they are Mac Roman, as they always were, or UTF-8 when they have characters
// that Mac Roman lacks; everywhere else in the program they are UTF-8.
#pragma once

#include <span>
#include <string>
#include <string_view>

// The text in a record's field, which need not end with a zero.
std::string storedText(std::span<const char> field);
// Fills the field with the text, cut to what it holds with a terminating zero.
void storeText(std::span<char> field, std::string_view text);

// Below 0, 0 or above 0; the case of letters does not count.
int compareIgnoringCase(std::string_view a, std::string_view b);

// Appends a text as printf would write it.
[[gnu::format(printf, 2, 3)]] void appendFormatted(std::string& text, const char* format, ...);
inline const char* onOff(bool on) { return on ? "On" : "Off"; }
