// An open file of AAC in ADTS frames.
#pragma once

#include "kxfiles/Source/XStream/Formats/FramedAudioFile.h"

class CABitReader;

inline namespace kxfiles {

class ADTSAudioFile final : public FramedAudioFile {
public:
    ADTSAudioFile() : FramedAudioFile(bytes::fourCC("adts")) {}

    // Returns 0 if the bytes do not start with a frame.
    static uint32_t FrameLength(std::span<const uint8_t> header);

    // Everything after an ID3 tag at the start.
    int64_t GetNumBytes() override;
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override
    {
        return format.formatID == kFormatAAC;
    }

private:
    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus findFrames(int64_t wanted) override;
    uint32_t headerSizeOf(std::span<const uint8_t> startOfFrame) const override;
    OSStatus makeHeader(std::span<const uint8_t> packet, std::vector<uint8_t>& header) override;
    void SetNumBytes(int64_t) override {}
    void SetNumPackets(int64_t) override {}

    // The file contains no cookie, so one is created.
    OSStatus GetMagicCookieDataInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMagicCookieData(std::vector<uint8_t>& cookie) override;
    OSStatus GetChannelLayoutInfo(XStreamPropertyInfo& info) override;
    OSStatus GetChannelLayout(std::vector<uint8_t>& layout) override;

    // Reads the description of unusual channel configurations from the packet. Returns the number of channels.
    uint32_t readProgramConfig(CABitReader& reader);

    uint8_t m_objectType = 2;  // the type of AAC, as numbered in the standard
    uint32_t m_channelLayoutTag = 0;
    bool m_describesChannels = false;  // for a new file: in its packets
    std::vector<uint8_t> m_magicCookie;
};

}  // namespace kxfiles
