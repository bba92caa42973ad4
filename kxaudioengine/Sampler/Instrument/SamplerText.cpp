#include "kxaudioengine/Sampler/Instrument/SamplerText.h"

#include <strings.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "platform/base/TextEncoding.h"

std::string storedText(std::span<const char> field)
{
    const auto length = size_t(std::ranges::find(field, '\0') - field.begin());
    return decodeLegacyText({ field.data(), length }).value_or("");
}

void storeText(std::span<char> field, std::string_view text)
{
    auto bytes = encodeText(text, "MACINTOSH");
    if (!bytes || decodeLegacyText(*bytes) != text)
        bytes = std::string(firstCharacters(text, field.size() - 1));
    const auto length = std::min(bytes->size(), field.size() - 1);
    std::ranges::fill(field, '\0');
    bytes->copy(field.data(), length);
}

int compareIgnoringCase(std::string_view a, std::string_view b)
{
    const auto order = strncasecmp(a.data(), b.data(), std::min(a.size(), b.size()));
    return order != 0 ? order : int(a.size() > b.size()) - int(a.size() < b.size());
}

std::string_view withoutInstrumentExtension(std::string_view name)
{
    const size_t stem = name.size() - std::min(name.size(), kInstrumentExtension.size());
    return stem > 0 && compareIgnoringCase(name.substr(stem), kInstrumentExtension) == 0 ? name.substr(0, stem) : name;
}

void appendFormatted(std::string& text, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    va_list again;
    va_copy(again, arguments);
    const auto before = text.size();
    const auto length = size_t(std::max(std::vsnprintf(nullptr, 0, format, arguments), 0));
    text.resize(before + length + 1);
    std::vsnprintf(text.data() + before, length + 1, format, again);
    text.pop_back();
    va_end(again);
    va_end(arguments);
}
