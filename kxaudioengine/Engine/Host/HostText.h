// Texts that the host wants in a buffer of its own.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/base/TextEncoding.h"

// Writes what fits into `size` bytes, the terminator included; no character is cut in two. Answers the length of what
// it has written, or that of the whole text when there is no room at all.
inline Long copyText(std::string_view text, Long size, char* buffer)
{
    if (!buffer || size < 1)
        return Long(text.size());
    const auto fitting = firstCharacters(text, size_t(size) - 1);
    *std::copy(fitting.begin(), fitting.end(), buffer) = 0;
    return Long(fitting.size());
}

// The text without the characters with which it and `other` both begin.
inline std::string_view afterCommonStart(std::string_view text, std::string_view other)
{
    const auto difference = std::mismatch(text.begin(), text.end(), other.begin(), other.end()).first;
    return text.substr(firstCharacters(text, size_t(difference - text.begin())).size());
}

// The text that one of CPlugIn's operations writes into a buffer: `write` gets the size and the buffer.
template <typename Write>
std::string textWrittenBy(Write write)
{
    char text[256] = {};
    write(short(sizeof text), text);
    return text;
}
