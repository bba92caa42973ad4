// The keys of a file's info dictionary, and helpers for filling it.
#pragma once

#include <span>

#include "kxfiles/Source/XStream/Utility/CADictionary.h"

namespace xstream::info {

// Texts.
constexpr std::string_view kAlbum = "album";
constexpr std::string_view kArtist = "artist";
constexpr std::string_view kComments = "comments";
constexpr std::string_view kComposer = "composer";
constexpr std::string_view kCopyright = "copyright";
constexpr std::string_view kDuration = "approximate duration in seconds";
constexpr std::string_view kEncodingApplication = "encoding application";
constexpr std::string_view kGenre = "genre";
constexpr std::string_view kKeySignature = "key signature";
constexpr std::string_view kLyricist = "lyricist";
constexpr std::string_view kTempo = "tempo";
constexpr std::string_view kTitle = "title";
constexpr std::string_view kTrackNumber = "track number";
constexpr std::string_view kYear = "year";

// Numbers of frames, for playing without gaps.
constexpr std::string_view kEncodingDelay = "encoding delay";
constexpr std::string_view kEncodingDrain = "encoding drain";
constexpr std::string_view kExactDuration = "exact duration in frames";

// The bytes before the first zero, or all of them.
std::string_view untilZero(std::span<const uint8_t> data);

// Like untilZero(), converted to UTF-8 from an unspecified encoding.
std::string legacyText(std::span<const uint8_t> data);

// Like legacyText(), truncated to 1024 bytes, as many markers can refer to one long string in a damaged file. Names
// that are not UTF-8 are in `oldEncoding`.
std::string markerName(std::span<const uint8_t> data, const char* oldEncoding = "MACINTOSH");

// These do nothing for an empty text.
void SetText(CADictionary& dictionary, std::string_view key, std::string text);
void AppendComment(CADictionary& dictionary, std::string text);

// Formats the number with at most three decimals, according to the user's locale.
std::string formatDecimal(double number);

}  // namespace xstream::info
