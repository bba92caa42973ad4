/*
 * Describes four kinds of compressed audio files by type, name and extensions, and creates the
 * file object for each. The MP3 and ADTS formats also look into the data, but without clear
 * evidence they answer CannotTell, so a missing sign never rules a file out.
 */
#include "kxfiles/Source/XStream/Formats/FrameFormats.h"

#include <array>

#include "kxfiles/Source/XStream/Formats/AC3AudioFile.h"
#include "kxfiles/Source/XStream/Formats/ADTSAudioFile.h"
#include "kxfiles/Source/XStream/Formats/DTSAudioFile.h"
#include "kxfiles/Source/XStream/Formats/MP3AudioFile.h"

using bytes::fourCC;

// ---- MP3

MP3Format::MP3Format()
    : XStreamFormat({.fileType = fourCC("MPG3"),
        .name = "MPEG Layer 3",
        .extensions = {"mpeg", "mp3"},
        .finderTypes = {fourCC("Mp3 "), fourCC("MPG3")},
        .formatIDs = {kFormatMP3}})
{
}

XStreamFormat::Probe MP3Format::DataSourceIsThisFormat(XStreamDataSource& source) const
{
    constexpr int64_t kTagSize = 128;
    int64_t size = 0;
    std::array<uint8_t, 3> start {};
    const auto hasTextAt = [&](int64_t offset, std::string_view text) {
        return source.ReadExactly(offset, start) == 0 && std::ranges::equal(start, text);
    };
    // The size is only asked for if there is no tag at the start. Checking it first keeps the
    // offset of the closing tag from being negative in files under 128 bytes.
    const bool hasTag =
        hasTextAt(0, "ID3") || (source.GetSize(size) == 0 && size >= kTagSize && hasTextAt(size - kTagSize, "TAG"));
    return hasTag ? Probe::Yes : Probe::CannotTell;
}

std::unique_ptr<XStreamFile> MP3Format::NewFileObject() const { return std::make_unique<MP3AudioFile>(); }

// ---- AAC

ADTSFormat::ADTSFormat()
    : XStreamFormat({.fileType = fourCC("adts"),
        .name = "AAC ADTS",
        .extensions = {"aac", "adts"},
        .finderTypes = {kFormatAAC},
        .formatIDs = {kFormatAAC}})
{
}

XStreamFormat::Probe ADTSFormat::DataSourceIsThisFormat(XStreamDataSource& source) const
{
    std::array<uint8_t, 7> header {};
    // A header that cannot be read counts as length 0, that is, as no frame.
    const auto frameLengthAt = [&](int64_t offset) {
        return source.ReadExactly(offset, header) == 0 ? ADTSAudioFile::FrameLength(header) : 0;
    };
    const uint32_t first = frameLengthAt(0);
    // If the first frame has 371 bytes, the second header is expected at offset 371. The first
    // test must come first: with a length of 0 the second would look at the same header again.
    return first > header.size() && frameLengthAt(first) > header.size() ? Probe::Yes : Probe::CannotTell;
}

std::unique_ptr<XStreamFile> ADTSFormat::NewFileObject() const { return std::make_unique<ADTSAudioFile>(); }

// ---- AC-3 and DTS

AC3Format::AC3Format()
    : XStreamFormat({.fileType = kFormatAC3,
        .name = "AC3",
        .extensions = {"ac3"},
        .finderTypes = {kFormatAC3},
        .formatIDs = {kFormatAC3}})
{
}

std::unique_ptr<XStreamFile> AC3Format::NewFileObject() const { return std::make_unique<AC3AudioFile>(); }

// Unlike the other formats here, this one leaves finderTypes at its default.
DTSFormat::DTSFormat()
    : XStreamFormat({.fileType = kFormatDTSInFiles, .name = "DTS", .extensions = {"dts"}, .formatIDs = {kFormatDTS}})
{
}

std::unique_ptr<XStreamFile> DTSFormat::NewFileObject() const { return std::make_unique<DTSAudioFile>(); }
