/*
 * Describes AIFF and AIFF-C as formats: their extensions, codecs and sample types, how to
 * recognize them, and which object opens them. Both classes share one probe and one factory, which
 * tell them apart only by the file type given to the constructor.
 */
#include "kxfiles/Source/XStream/Formats/AIFFFormat.h"

#include "kxfiles/Source/XStream/Formats/AIFFAudioFile.h"

using bytes::fourCC;

AIFFFormat::AIFFFormat()
    : AIFFFormat({.fileType = fourCC("AIFF"),
        .name = "AIFF",
        .extensions = {"aif", "aiff"},
        .finderTypes = {fourCC("AIFF")},
        .formatIDs = {kLinearPCM},
        .linearPCM = {{kPCMIsSigned | kPCMIsBigEndian, {8, 16, 24, 32}}}})
{
}

AIFCFormat::AIFCFormat()
    : AIFFFormat({.fileType = fourCC("AIFC"),
        .name = "AIFC",
        .extensions = {"aif", "aiff", "aifc"},
        .finderTypes = {fourCC("AIFC")},
        .formatIDs = {kLinearPCM, kFormatULaw, kFormatALaw, kFormatMACE3, kFormatMACE6, kFormatIMA4, kFormatQDesign,
            kFormatQDesign2, kFormatQCELP, kFormatGSM},
        .linearPCM = {{kPCMIsSigned | kPCMIsBigEndian, {8, 16, 24, 32}}, {kPCMIsFloat | kPCMIsBigEndian, {32, 64}}}})
{
}

XStreamFormat::Probe AIFFFormat::DataSourceIsThisFormat(XStreamDataSource& source) const
{
    // The four bytes between the two codes hold the container's size and are not compared. 'FORM'
    // alone would also match other IFF files.
    return HasCodeAt(source, 0, fourCC("FORM")) && HasCodeAt(source, 8, FileType()) ? Probe::Yes : Probe::No;
}

std::unique_ptr<XStreamFile> AIFFFormat::NewFileObject() const { return std::make_unique<AIFFAudioFile>(FileType()); }
