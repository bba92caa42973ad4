// Converts text in sampler records, which is stored as Mac Roman or, if it contains other characters, as UTF-8.
// Everywhere else in the program text is UTF-8.
#pragma once

#include <span>
#include <string>
#include <string_view>

// Returns the text of a record's field, which may lack a terminating zero.
std::string storedText(std::span<const char> field);
// Writes the text into the field, truncated to its size and zero-terminated.
void storeText(std::span<char> field, std::string_view text);

// Compares without case, like strcasecmp.
int compareIgnoringCase(std::string_view a, std::string_view b);

constexpr std::string_view kInstrumentExtension = ".ovt";
// Returns the name of an instrument file without that extension, in upper or lower case. A name that is only the
// extension is returned whole.
std::string_view withoutInstrumentExtension(std::string_view name);

// Appends text, formatted as by printf.
[[gnu::format(printf, 2, 3)]] void appendFormatted(std::string& text, const char* format, ...);
inline const char* onOff(bool on) { return on ? "On" : "Off"; }
