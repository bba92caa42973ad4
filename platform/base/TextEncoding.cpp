/*
 * Converts whole texts with iconv, opening a converter for each call, so that threads share none.
 * Either everything is converted or the result is nullopt.
 */
#include "platform/base/TextEncoding.h"

#include <iconv.h>

namespace {

std::optional<std::string> convertText(std::string_view bytes, const char* from, const char* to)
{
    const auto converter = iconv_open(to, from);
    if (converter == iconv_t(-1))
        return std::nullopt;
    // iconv does not enlarge the buffer; output beyond four bytes per input byte would make it
    // fail. Mac Roman needs at most three in UTF-8.
    std::string text(bytes.size() * 4, '\0');
    auto* in = const_cast<char*>(bytes.data());
    auto* out = text.data();
    size_t inLeft = bytes.size();
    size_t outLeft = text.size();
    const bool converted = iconv(converter, &in, &inLeft, &out, &outLeft) != size_t(-1);
    iconv_close(converter);
    if (!converted)
        return std::nullopt;
    text.resize(text.size() - outLeft);
    return text;
}

}  // namespace

std::optional<std::string> decodeText(std::string_view bytes, const char* encoding)
{
    return convertText(bytes, encoding, "UTF-8");
}

std::optional<std::string> encodeText(std::string_view text, const char* encoding)
{
    return convertText(text, "UTF-8", encoding);
}

std::optional<std::string> decodeLegacyText(std::string_view bytes)
{
    // UTF-8 goes first because its strict rules reject most other text, whereas Mac Roman gives
    // nearly any bytes a meaning.
    if (auto text = decodeText(bytes, "UTF-8"))
        return text;
    return decodeText(bytes, "MACINTOSH");
}

std::string_view firstCharacters(std::string_view text, size_t maxBytes)
{
    if (text.size() <= maxBytes)
        return text;
    // Steps back while the first byte to be cut continues a character (10xxxxxx). With bytes 61 C3
    // A9 and a limit of 2, A9 does, so only 61 remains.
    while (maxBytes > 0 && (uint8_t(text[maxBytes]) & 0xC0) == 0x80)
        --maxBytes;
    return text.substr(0, maxBytes);
}
