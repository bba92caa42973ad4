// An open AC-3 file, which consists only of frames. Opening it finds all of them.
#pragma once

#include "kxfiles/Source/XStream/Formats/FramedAudioFile.h"

inline namespace kxfiles {

class AC3AudioFile final : public FramedAudioFile {
public:
    AC3AudioFile() : FramedAudioFile(kFormatAC3) {}

    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override
    {
        return format.formatID == kFormatAC3;
    }

private:
    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus UpdateSize() override { return DataSource()->SetSize(GetNumBytes()); }
    OSStatus findFrames(int64_t wanted) override;
};

}  // namespace kxfiles
