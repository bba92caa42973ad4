// Abbreviates names for narrow displays. Thread-safe.
#pragma once

#include <string>
#include <string_view>

// Cuts the UTF-8 text at its end to at most `maximum` characters, of which the last is an ellipsis: "Electric…".
std::string PnMakeShortName(std::string_view text, size_t maximum);
