/*
 * Describes two file formats by their names, type codes and sample formats, recognizes their files
 * and creates the objects that handle them. A NeXT file is known by its first four bytes; Sound
 * Designer II data has no header, so that format looks at the file's resources instead.
 */
#include "kxfiles/Source/XStream/Formats/SampleFormats.h"

#include "kxfiles/Source/FileSystem.h"
#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/Source/XStream/Formats/NeXTAudioFile.h"
#include "kxfiles/Source/XStream/Formats/SD2AudioFile.h"

using bytes::fourCC;

// The sample formats listed here need to agree with kEncodings in NeXTAudioFile.cpp, which decides
// what can be written.
NeXTFormat::NeXTFormat()
    : XStreamFormat({.fileType = fourCC("NeXT"),
        .name = "NeXT/Sun",
        .extensions = {"snd", "au"},
        .finderTypes = {fourCC("NxTs"), fourCC("NeXT"), fourCC("NxTS")},
        .formatIDs = {kLinearPCM, kFormatULaw},
        .linearPCM = {{kPCMIsSigned | kPCMIsBigEndian, {8, 16, 24, 32}}, {kPCMIsFloat | kPCMIsBigEndian, {32, 64}}}})
{
}

XStreamFormat::Probe NeXTFormat::DataSourceIsThisFormat(XStreamDataSource& source) const
{
    return HasCodeAt(source, 0, fourCC(".snd")) ? Probe::Yes : Probe::No;
}

std::unique_ptr<XStreamFile> NeXTFormat::NewFileObject() const { return std::make_unique<NeXTAudioFile>(); }

SD2Format::SD2Format()
    : XStreamFormat({.fileType = fourCC("Sd2f"),
        .name = "Sound Designer II",
        .extensions = {"sd2"},
        .finderTypes = {fourCC("Sd2f")},
        .formatIDs = {kLinearPCM},
        .linearPCM = {{kPCMIsSigned | kPCMIsBigEndian, {8, 16, 24, 32}}}})
{
}

bool SD2Format::FileRefIsThisFormat(const FSRef& file) const
{
    // Searches by name only, whereas SD2AudioFile also falls back to the resource's id when
    // reading.
    return ResourceFork(file.path).find(fourCC("STR "), "sample-rate") != nullptr;
}

std::unique_ptr<XStreamFile> SD2Format::NewFileObject() const { return std::make_unique<SD2AudioFile>(); }
