// Percent-encoding in URLs: "A%20song.wav" is "A song.wav".
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Encodes every byte except letters, digits and the characters in `plain`.
std::string withPercentCodes(std::string_view text, std::string_view plain = "/-_.~");

// Decodes. A "%" that is not followed by two hexadecimal digits is kept.
std::string withoutPercentCodes(std::string_view text);

// Decodes a file path. Returns nullopt if a code is malformed or stands for a null byte.
std::optional<std::string> pathWithoutPercentCodes(std::string_view text);
