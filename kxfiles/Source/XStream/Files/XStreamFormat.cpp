/*
 * Answers from a format's traits which data formats and extensions it has, and leaves judging the
 * contents to the subclass's DataSourceIsThisFormat, for which a file descriptor is first wrapped
 * in a source.
 */
#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

#include <strings.h>

#include <algorithm>

#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "platform/audio/codecs/AudioFormats.h"

std::vector<AudioStreamBasicDescription> XStreamFormat::GetAvailableStreamDescriptions(uint32_t formatID) const
{
    std::vector<AudioStreamBasicDescription> descriptions;
    if (formatID == kLinearPCM) {
        // Each set of flags is combined with each of its own widths, so two kinds with three
        // widths apiece give six descriptions.
        for (const auto& kinds : m_traits.linearPCM)
            for (const uint32_t bits : kinds.bits)
                descriptions.push_back(audioformat::linearPCM(0, 0, bits, kinds.flags));
    } else if (std::ranges::count(GetAvailableFormatIDs(), formatID) > 0) {
        descriptions.push_back({.formatID = formatID});
        audioformat::complete(descriptions.back());
    }
    return descriptions;
}

bool XStreamFormat::ExtensionIsThisFormat(std::string_view extension) const
{
    return std::ranges::any_of(m_traits.extensions, [&](const std::string& own) {
        // The sizes are compared first because strncasecmp looks only at the length of `own`:
        // "aif" would otherwise match "aiff".
        return own.size() == extension.size() && strncasecmp(own.data(), extension.data(), own.size()) == 0;
    });
}

XStreamFormat::Probe XStreamFormat::FileIsThisFormat(int descriptor) const
{
    XStreamFileSource source(descriptor, kXStreamRead, false);
    return DataSourceIsThisFormat(source);
}

// A source that ends too early or cannot be read counts as not having the code. Codes are stored
// with the highest byte first.
bool XStreamFormat::HasCodeAt(XStreamDataSource& source, int64_t offset, uint32_t code)
{
    uint8_t stored[sizeof code];
    return source.ReadExactly(offset, stored) == 0 && bytes::loadBig<uint32_t>(stored) == code;
}
