// Percent codes in URLs: "A%20song.wav" is "A song.wav".
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Writes each byte as a code, except letters, digits and the characters in `plain`.
std::string withPercentCodes(std::string_view text, std::string_view plain = "/-_.~");

// A "%" without two hexadecimal digits stays as it is.
std::string withoutPercentCodes(std::string_view text);

// The same for the path of a file: nullopt when a code is damaged or stands for a null.
std::optional<std::string> pathWithoutPercentCodes(std::string_view text);
