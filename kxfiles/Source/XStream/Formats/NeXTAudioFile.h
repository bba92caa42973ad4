// An open NeXT/Sun file: a short header followed by samples.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFile.h"

inline namespace kxfiles {

class NeXTAudioFile final : public XStreamFile {
public:
    NeXTAudioFile() : XStreamFile(bytes::fourCC("NeXT")) {}

    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    // Also rewrites the format fields of the header in the file, once the base class has accepted
    // the format.
    OSStatus SetDataFormat(const AudioStreamBasicDescription& format) override;
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;

private:
    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus InitializeDataSource() override;
    // Brings the header's size field, which is 0 in a new file, and the file's length in line with
    // the byte count.
    OSStatus UpdateSize() override;
    OSStatus ValidateDataSize(int64_t dataEnd) const override;
};

}  // namespace kxfiles
