// String helpers: case-insensitive comparison and number conversion. For UTF-8; invalid bytes, as in some file names,
// are preserved. Thread-safe and independent of the locale.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ztcore {

// The text in capitals, to compare or to sort by.
std::string upperCase(std::string_view text);

// The length in UTF-16 units, for limits that are defined that way.
size_t utf16Length(std::string_view text);

// For sorting: "bass" stands before "Drums".
bool lessIgnoringCase(std::string_view a, std::string_view b);

// All parts between the separators; empty ones, too.
std::vector<std::string_view> split(std::string_view text, char separator);

// "2.5" of 2.5, and "3" of 3. Rounds to that many decimals, of which those that are 0 at the end are left out.
std::string textOfNumber(double number, bool trimsZeros = true, int decimals = 6);

// ---- Offered: Corvina does not call these ----

// The number that the text begins with, or 0.
double numberOfText(std::string_view text);

}  // namespace ztcore
