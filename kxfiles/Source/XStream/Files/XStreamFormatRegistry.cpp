/*
 * Holds one object for each supported file format and picks the right one for a key or an open
 * file. The constructor sorts the formats by key, and each search walks them in that order and
 * returns the first match. Finding the format of a file combines what its names suggest with what
 * each format says about the contents. The pointers handed out belong to the registry.
 */
#include "kxfiles/Source/XStream/Files/XStreamFormatRegistry.h"

#include <algorithm>
#include <filesystem>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/XStream/Formats/AIFFFormat.h"
#include "kxfiles/Source/XStream/Formats/CAFFormat.h"
#include "kxfiles/Source/XStream/Formats/FrameFormats.h"
#include "kxfiles/Source/XStream/Formats/MP4Format.h"
#include "kxfiles/Source/XStream/Formats/SampleFormats.h"
#include "kxfiles/Source/XStream/Formats/WAVEFormat.h"

namespace {

XStreamFormatRegistry::Formats makeFormats()
{
    // The order of these lines has no effect, since the constructor sorts the formats. Each key
    // should occur once, because FindByKey returns only the first match.
    XStreamFormatRegistry::Formats formats;
    formats.push_back(std::make_unique<AIFFFormat>());
    formats.push_back(std::make_unique<AIFCFormat>());
    formats.push_back(std::make_unique<WAVEFormat>());
    formats.push_back(std::make_unique<CAFFormat>());
    formats.push_back(std::make_unique<MP4Format>());
    formats.push_back(std::make_unique<M4AFormat>());
    formats.push_back(std::make_unique<MP3Format>());
    formats.push_back(std::make_unique<ADTSFormat>());
    formats.push_back(std::make_unique<AC3Format>());
    formats.push_back(std::make_unique<DTSFormat>());
    formats.push_back(std::make_unique<NeXTFormat>());
    formats.push_back(std::make_unique<SD2Format>());
    return formats;
}

// Returns a plain pointer to an object that `formats` still owns, or null if none is wanted.
const XStreamFormat* firstOf(const XStreamFormatRegistry::Formats& formats, auto isWanted)
{
    const auto found = std::ranges::find_if(formats, [&](const auto& format) { return isWanted(*format); });
    return found == formats.end() ? nullptr : found->get();
}

}  // namespace

const XStreamFormatRegistry& XStreamFormatRegistry::Shared()
{
    // Never destroyed: files may still be opened while the process ends.
    static const auto* registry = new XStreamFormatRegistry(makeFormats());
    return *registry;
}

XStreamFormatRegistry::XStreamFormatRegistry(Formats formats) : m_formats(std::move(formats))
{
    std::ranges::sort(m_formats, {}, &XStreamFormat::FileType);
}

const XStreamFormat* XStreamFormatRegistry::FindByKey(uint32_t key) const
{
    return firstOf(m_formats, [key](const XStreamFormat& format) { return format.FileType() == key; });
}

const XStreamFormat* XStreamFormatRegistry::FindForFile(
    const std::string& path, uint32_t fileTypeHint, int descriptor) const
{
    using Probe = XStreamFormat::Probe;
    // The name is tested first, so the contents are read only for formats that it fits. A format
    // that cannot tell passes here; only a clear No rules it out.
    const auto named = [&](auto isNamed) {
        return firstOf(m_formats,
            [&](auto& format) { return isNamed(format) && format.FileIsThisFormat(descriptor) != Probe::No; });
    };
    const uint32_t finderType = readFinderInfo(path).type;
    // The path gives ".wav" with its dot, which is removed. Without an extension the string is
    // empty, and erasing from it does nothing.
    const auto extension = std::filesystem::path(path).extension().string().erase(0, 1);

    if (const auto* found =
            named([&](auto& format) { return std::ranges::count(format.GetHFSCodes(), finderType) > 0; }))
        return found;
    if (const auto* found = named([&](auto& format) { return format.FileType() == fileTypeHint; }))
        return found;
    if (const auto* found = named([&](auto& format) { return format.ExtensionIsThisFormat(extension); }))
        return found;
    // No name has helped, so a definite Yes is needed. If several formats claim the contents, the
    // one with the smallest key wins.
    return firstOf(m_formats, [&](auto& format) { return format.FileIsThisFormat(descriptor) == Probe::Yes; });
}
