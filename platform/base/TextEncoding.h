// Converts text of older files, which do not state their encoding. Thread-safe.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Converts to UTF-8; returns nullopt if the bytes are invalid in that encoding. `encoding` is an iconv name.
std::optional<std::string> decodeText(std::string_view bytes, const char* encoding);

// Converts from UTF-8; returns nullopt if the encoding lacks one of the characters.
std::optional<std::string> encodeText(std::string_view text, const char* encoding);

// Decodes as UTF-8 or, if that is invalid, as Mac Roman.
std::optional<std::string> decodeLegacyText(std::string_view bytes);

// Truncates UTF-8 text to `maxBytes` without splitting a character.
std::string_view firstCharacters(std::string_view text, size_t maxBytes);
