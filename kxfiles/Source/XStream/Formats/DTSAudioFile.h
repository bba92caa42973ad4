// An open DTS file. All frames have the same size, and are found when the file is opened.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFile.h"

inline namespace kxfiles {

class DTSAudioFile final : public XStreamFile {
public:
    DTSAudioFile() : XStreamFile(kFormatDTSInFiles) {}

    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override
    {
        return format.formatID == kFormatDTSInFiles || format.formatID == kFormatDTS;
    }

private:
    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus findFrames();
};

}  // namespace kxfiles
