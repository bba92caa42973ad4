// Helpers for functions that write text into buffers.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/base/TextEncoding.h"

// Writes as much as fits into `size` bytes, including the terminator, without splitting UTF-8 characters. Returns the
// written length, or the length of the whole text if `size` is 0.
inline Long copyText(std::string_view text, Long size, char* buffer)
{
    if (!buffer || size < 1)
        return Long(text.size());
    const auto fitting = firstCharacters(text, size_t(size) - 1);
    *std::copy(fitting.begin(), fitting.end(), buffer) = 0;
    return Long(fitting.size());
}

// Returns the text without the prefix that it shares with `other`.
inline std::string_view afterCommonStart(std::string_view text, std::string_view other)
{
    const auto difference = std::mismatch(text.begin(), text.end(), other.begin(), other.end()).first;
    return text.substr(firstCharacters(text, size_t(difference - text.begin())).size());
}

// Returns the text that a CPlugIn function writes into a buffer. `write` receives the size and the buffer.
template <typename Write>
std::string textWrittenBy(Write write)
{
    char text[256] = {};
    write(short(sizeof text), text);
    return text;
}
