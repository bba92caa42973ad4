// An open Sound Designer II file: raw samples, described by the file's resources.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFile.h"

inline namespace kxfiles {

class SD2AudioFile final : public XStreamFile {
public:
    SD2AudioFile() : XStreamFile(bytes::fourCC("Sd2f")) {}

    OSStatus Open(const std::string& path, uint32_t flags, uint32_t permissions) override;
    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    // Unlike Create, works on a file that already exists: empties its data and replaces the
    // resources that describe it.
    OSStatus Initialize(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    OSStatus SetDataFormat(const AudioStreamBasicDescription& format) override;
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;

private:
    // There is no header and no stored size, so the file's length alone tells how much sound there
    // is.
    OSStatus UpdateSize() override { return DataSource()->SetSize(GetNumBytes()); }
    // Sets the data source, m_permissions and m_path, on which WriteResources depends.
    OSStatus openFork(const std::string& path, uint32_t permissions);
    OSStatus ReadResources();
    OSStatus WriteResources();
};

}  // namespace kxfiles
