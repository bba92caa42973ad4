/*
 * Describes CAF as a format: its linear PCM in either byte order, its codecs, how to recognize it
 * and which object opens it. 8-bit samples are listed only once, since a single byte has no byte
 * order.
 */
#include "kxfiles/Source/XStream/Formats/CAFFormat.h"

#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"
#include "platform/audio/codecs/AudioFormats.h"

CAFFormat::CAFFormat()
    : XStreamFormat({.fileType = bytes::fourCC("caff"),
        .name = "Korvan CAF File",
        .extensions = {"caf"},
        .linearPCM = {{kPCMIsSigned | kPCMIsBigEndian, {8, 16, 24, 32}}, {kPCMIsFloat | kPCMIsBigEndian, {32, 64}},
            {kPCMIsSigned, {16, 24, 32}}, {kPCMIsFloat, {32, 64}}}})
{
}

std::vector<uint32_t> CAFFormat::GetAvailableFormatIDs() const { return audioformat::decodableFormatIDs(); }

XStreamFormat::Probe CAFFormat::DataSourceIsThisFormat(XStreamDataSource& source) const
{
    // Only the first four bytes are compared. The version after them is checked later, when
    // CAFAudioFile parses the file.
    return HasCodeAt(source, 0, FileType()) ? Probe::Yes : Probe::No;
}

std::unique_ptr<XStreamFile> CAFFormat::NewFileObject() const { return std::make_unique<CAFAudioFile>(); }
