// An open AIFF or AIFF-C file, with its magic cookie, channel layout, markers, text chunks and ID3 tags. Little-endian
// samples are read, but never written.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamChunkedFile.h"

inline namespace kxfiles {

class AIFFAudioFile final : public XStreamChunkedFile {
public:
    // 'AIFF' or 'AIFC' for a new file. An opened file determines its type itself.
    explicit AIFFAudioFile(uint32_t fileType);

    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    OSStatus SetDataFormat(const AudioStreamBasicDescription& format) override;
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;

private:
    struct Common;

    OSStatus ParseChunks() override;
    OSStatus InitializeDataSource() override { return WriteHeader(); }
    OSStatus UpdateSize() override;

    // In AIFFMetadata.cpp.
    OSStatus GetMarkerListInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMarkerList(XStreamMarkerList& list) override;
    OSStatus SetMarkerList(const XStreamMarkerList& list) override;
    OSStatus GetInfoDictionary(CADictionary& dictionary) override;

    bool isAIFC() const { return m_fileType == bytes::fourCC("AIFC"); }
    OSStatus readCommon(Common& common);
    OSStatus StreamDescriptionFromCommon(const Common& common, AudioStreamBasicDescription& format);
    std::vector<uint8_t> makeCommonChunk(const AudioStreamBasicDescription& format);
    OSStatus WriteHeader();
    // Writes a length byte, at most 255 bytes of text, and a pad byte if necessary.
    static void writePascalString(ByteWriter& writer, std::string_view text);
};

}  // namespace kxfiles
