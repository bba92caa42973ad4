// Texts that the host wants in a buffer of its own.
#pragma once

#include <algorithm>
#include <string_view>

#include "kxfiles/Source/TextEncoding.h"

// Writes what fits into `size` bytes, the terminator included; no character is cut in two. A null buffer takes nothing.
inline void copyText(std::string_view text, int size, char* buffer)
{
    if (!buffer || size < 1)
        return;
    const auto fitting = firstCharacters(text, size_t(size) - 1);
    *std::copy(fitting.begin(), fitting.end(), buffer) = 0;
}

// The text without the characters with which it and `other` both begin.
inline std::string_view afterCommonStart(std::string_view text, std::string_view other)
{
    const auto difference = std::mismatch(text.begin(), text.end(), other.begin(), other.end()).first;
    return text.substr(firstCharacters(text, size_t(difference - text.begin())).size());
}
