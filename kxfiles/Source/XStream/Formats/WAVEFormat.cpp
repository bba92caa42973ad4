/*
 * Describes RIFF WAVE files to the format layer, with their codes and sample formats, recognises
 * them by their header and creates their file objects.
 */
#include "kxfiles/Source/XStream/Formats/WAVEFormat.h"

#include "kxfiles/Source/XStream/Formats/WAVEAudioFile.h"

using bytes::fourCC;

WAVEFormat::WAVEFormat()
    : XStreamFormat({.fileType = fourCC("WAVE"),
        .name = "WAVE",
        .extensions = {"wav"},
        .finderTypes = {fourCC("WAVE"), fourCC(".WAV"), fourCC("RIFF")},
        .formatIDs = {kLinearPCM, kFormatULaw, kFormatALaw},
        .linearPCM = {{0, {8}}, {kPCMIsSigned, {16, 24, 32}}, {kPCMIsFloat, {32, 64}}}})
{
}

XStreamFormat::Probe WAVEFormat::DataSourceIsThisFormat(XStreamDataSource& source) const
{
    // The 4 bytes between both codes hold the container's size, which differs between files.
    return HasCodeAt(source, 0, fourCC("RIFF")) && HasCodeAt(source, 8, FileType()) ? Probe::Yes : Probe::No;
}

std::unique_ptr<XStreamFile> WAVEFormat::NewFileObject() const { return std::make_unique<WAVEAudioFile>(); }
