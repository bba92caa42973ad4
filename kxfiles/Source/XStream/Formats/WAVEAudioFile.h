// An open WAVE file: linear PCM, A-law, µ-law or MS ADPCM, with its channel mask, markers, title and copyright. A file
// with another codec opens with an empty data format.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamChunkedFile.h"

inline namespace kxfiles {

class WAVEAudioFile final : public XStreamChunkedFile {
public:
    WAVEAudioFile();

    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    OSStatus SetDataFormat(const AudioStreamBasicDescription& format) override;
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;

private:
    OSStatus ParseChunks() override;
    OSStatus InitializeDataSource() override;
    OSStatus UpdateSize() override { return UpdateDataChunk(); }

    OSStatus GetMagicCookieDataInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMagicCookieData(std::vector<uint8_t>& cookie) override;
    OSStatus GetChannelLayoutInfo(XStreamPropertyInfo& info) override;
    OSStatus GetChannelLayout(std::vector<uint8_t>& layout) override;
    OSStatus SetChannelLayout(const CAChannelLayout& layout) override;

    // In WAVEMetadata.cpp.
    OSStatus GetMarkerListInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMarkerList(XStreamMarkerList& list) override;
    OSStatus SetMarkerList(const XStreamMarkerList& list) override;
    OSStatus GetInfoDictionary(CADictionary& dictionary) override;
    // The number among the 'LIST' chunks of the first with this list type; one past the last when there is none.
    uint32_t FindListChunk(uint32_t listType);
    // The content after the list type; empty if there is no such list.
    OSStatus ReadListChunk(uint32_t listType, std::vector<uint8_t>& content);
    OSStatus WriteListChunk(uint32_t listType, std::span<const uint8_t> content);

    OSStatus readFormatChunk(const ChunkEntry& chunk, AudioStreamBasicDescription& format);
    OSStatus WriteHeader();

    uint32_t m_channelMask = 0;  // 0 if the file has none
    bool m_hasMagicCookie = false;
};

}  // namespace kxfiles
