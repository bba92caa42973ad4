// An open MP3 file. Opening fails unless its ID3 tag states the exact length in frames, or the caller accepts a length
// that includes encoder padding (kXStreamAcceptsEstimates).
#pragma once

#include "kxfiles/Source/XStream/Formats/FramedAudioFile.h"

inline namespace kxfiles {

// A property: uint32_t, the frames that the encoder has added at the end.
constexpr uint32_t kXStreamEncodingDrain = bytes::fourCC("xsen");

class MP3AudioFile final : public FramedAudioFile {
public:
    MP3AudioFile() : FramedAudioFile(bytes::fourCC("MPG3")) {}

    // Excludes the tags.
    int64_t GetNumBytes() override;
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;
    OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell) override;
    // Frames are counted at the rate of the first packet. In joined files others can have another rate, and so last
    // longer or shorter.
    OSStatus PacketToFrame(int64_t packet, int64_t& frame) override;
    OSStatus FrameToPacket(int64_t frame, int64_t& packet, uint32_t& frameOffset) override;

private:
    enum Version { MPEG1 = 1, MPEG2 = 2, MPEG25 = 3 };
    struct Frame;

    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    // Writes an empty ID3 tag.
    OSStatus InitializeDataSource() override;
    OSStatus findFrames(int64_t wanted) override;
    OSStatus GetInfoDictionary(CADictionary& dictionary) override;
    void SetNumBytes(int64_t) override {}
    void SetNumPackets(int64_t) override {}

    // Returns the earliest offset of the first frame.
    int64_t skipTags();
    int64_t dataEnd();
    int64_t findFrame(ScanWindow& window, int64_t start, int64_t end);
    int64_t searchFrame(ScanWindow& window, int64_t start, int64_t last, int64_t end);
    OSStatus readFirstFrame(ScanWindow& window);
    void estimateLength(std::span<const uint8_t> firstFrame, const Frame& header);
    void readEncoderDelay(std::span<const uint8_t> header, uint32_t flags);
    OSStatus readLength(bool acceptsEstimate);
    OSStatus countFrames();
    void appendPacket(int64_t position, uint32_t size, uint32_t sampleRate);
    // In kbit/s.
    uint32_t averageBitRate(int64_t numBytes) const;

    int m_version = MPEG1;  // of the first frame
    int64_t m_id3v2Length = 0;
    bool m_hasID3v1 = false;
    bool m_hasXingHeader = false;   // the first frame contains no sound, but information about the others
    bool m_saysFrameCount = false;  // the first frame also states the correct number of frames
    uint32_t m_bitRate = 0;         // in kbit/s: of the first frame, or the average where the frames were counted
    uint32_t m_packetSizeUpperBound = 1448;
    int64_t m_estimatedPackets = 0;
    int64_t m_estimatedFrames = 0;
    double m_exactEnd = 0;  // of the packet table, in frames

    struct ExactLength {
        int64_t frames = 0;
        uint32_t delay = 0;  // frames that the encoder has added
        uint32_t drain = 0;
    };
    std::optional<ExactLength> m_statedLength;  // by the encoder, in the first frame
    std::optional<ExactLength> m_exactLength;
};

}  // namespace kxfiles
