// Text of older files and records, whose encoding nobody noted. From any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The text as UTF-8, or nothing when the bytes are no text in that encoding. The encoding is a name that iconv knows.
std::optional<std::string> decodeText(std::string_view bytes, const char* encoding);

// UTF-8 text in that encoding, or nothing when the encoding lacks one of its characters.
std::optional<std::string> encodeText(std::string_view text, const char* encoding);

// Reads the bytes as UTF-8, else as Mac Roman.
std::optional<std::string> decodeLegacyText(std::string_view bytes);

// The text's first characters, as many as fit `maxBytes`: no character is cut in two.
std::string_view firstCharacters(std::string_view text, size_t maxBytes);
