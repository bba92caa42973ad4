/*
 * Describes two formats that share one file class: each passes its own file type to
 * MPEG4AudioFile, which decides by it whether lossless sound is supported.
 */
#include "kxfiles/Source/XStream/Formats/MP4Format.h"

#include "kxfiles/Source/XStream/Formats/MPEG4AudioFile.h"

using bytes::fourCC;

MP4Format::MP4Format()
    : XStreamFormat(
        {.fileType = fourCC("mp4f"), .name = "MPEG4 Audio", .extensions = {"mp4"}, .formatIDs = {kFormatAAC}})
{
}

M4AFormat::M4AFormat()
    : MP4Format(
        {.fileType = fourCC("m4af"), .name = "MPEG4 Audio", .extensions = {"m4a"}, .formatIDs = {kFormatLossless}})
{
}

std::unique_ptr<XStreamFile> MP4Format::NewFileObject() const { return std::make_unique<MPEG4AudioFile>(FileType()); }
