// Paths in URLs.
#pragma once

#include <optional>
#include <string>
#include <string_view>

inline namespace kxfiles {

// With a code for each byte that a URL cannot hold as it is. Slashes stay.
std::string withPercentCodes(std::string_view path);
// Nothing when a code is damaged or stands for a null.
std::optional<std::string> withoutPercentCodes(std::string_view text);

}  // namespace kxfiles
