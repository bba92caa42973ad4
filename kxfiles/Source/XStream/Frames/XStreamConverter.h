// Converts the packets of a file object to frames of the caller's format, or such frames to packets. It has its own
// position: a read that starts where the last one ended continues, any other read seeks.
//
// Operations may come from any thread, and run one at a time. All but ReadFrames() throw a CAXException when they fail.
#pragma once

#include <limits>

#include "kxfiles/Source/XStream/Files/XStreamFile.h"
#include "kxfiles/Source/XStream/Frames/XStreamConverterPool.h"
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"

class XStreamConverter {
public:
    XStreamConverter() = default;
    ~XStreamConverter();

    void Open(std::shared_ptr<XStreamFile> file, bool forWriting);
    // Waits for a running read, and flushes the encoder. It is closed even if that fails.
    void Close();

    // Linear PCM, interleaved unless it is written. Without a layout the one from before stays.
    void SetClientFormat(const AudioStreamBasicDescription& format, const CAChannelLayout* layout = nullptr);
    // Sets kXStreamBitRate or kXStreamBitRateMode, and returns the encoder's status.
    OSStatus SetEncoderProperty(uint32_t id, uint32_t value);
    // Null if the formats are equal, or the pool has freed the converter.
    AudioConverter* PlatformConverter();

    // Always sets the request's status and count, and calls its completion routine. Missing frames are filled with
    // silence, and the status contains the reason. After Close(), the buffer is not accessed, as it may no longer
    // exist.
    void ReadFrames(XStreamFrameRequest& request) noexcept;

    // ---- Offered: Corvina does not call these ----

    void SetFileLayout(const CAChannelLayout& layout);

    // Appends the frames; without a client format they are packets of the file. Channels that are not interleaved lie
    // one after the other in the buffer.
    void WriteFrames(XStreamFrameRequest& request);

private:
    enum class Mode { Closed, Reading, OpenedForWriting, Writing, WriteFailed };

    // Recursive, as callers may close the stream in their completion routine, which runs with this lock held.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> becomeBusy() { return std::unique_lock(m_poolEntry.inUse); }
    AudioConverter* converter() const { return m_poolEntry.converter.get(); }

    OSStatus getFileProperty(uint32_t id, XStreamPropertyCell cell);
    template <typename T>
    OSStatus getFileValue(uint32_t id, T& value)
    {
        uint32_t size = sizeof value;
        return getFileProperty(id, {size, &value});
    }
    // Empty if the file reports no size for the property.
    std::vector<uint8_t> getFileData(uint32_t id, const char* operation);
    OSStatus setFileProperty(uint32_t id, std::span<const uint8_t> data);

    void readFileProperties();
    bool needsConversion(const AudioStreamBasicDescription& clientFormat) const;
    void makeConverter();
    void sizeInputBuffer();
    void release();

    // In XStreamConverterReading.cpp.
    void prepareDecoder();
    OSStatus read(XStreamFrameRequest& request);
    OSStatus seek(int64_t frame);
    OSStatus copyFrames(std::span<uint8_t> frames, uint32_t& count);
    OSStatus convertFrames(std::span<uint8_t> frames, uint32_t& count);
    OSStatus produce(std::span<uint8_t> frames, uint32_t& count);
    OSStatus supplyPackets(uint32_t wanted, AudioPackets& packets);
    OSStatus readPackets(XStreamFile::PacketRead& read);

    // In XStreamConverterWriting.cpp.
    void prepareFileForWriting();
    void encode(AudioPackets frames, bool isLast);
    uint32_t writePackets(
        uint32_t count, std::span<const uint8_t> data, const AudioStreamPacketDescription* descriptions);
    void finishWrittenFile();

    std::shared_ptr<XStreamFile> m_file;
    Mode m_mode = Mode::Closed;
    XStreamAccess m_access;  // of the current request

    AudioStreamBasicDescription m_fileFormat;
    AudioStreamBasicDescription m_clientFormat;
    CAChannelLayout m_fileLayout;
    CAChannelLayout m_clientLayout;
    std::vector<uint8_t> m_magicCookie;
    bool m_converts = false;
    XStreamConverterPool::Entry m_poolEntry;  // holds the converter also while the pool is off

    // Buffer for packets of the file, for reading and writing.
    uint32_t m_maxPacketSize = 0;
    std::vector<uint8_t> m_inputBuffer;
    AudioBuffer m_inputBufferList;
    std::vector<AudioStreamPacketDescription> m_packetDescriptions;
    int64_t m_packetPosition = 0;

    std::optional<int64_t> m_clientPosition;  // the end of the last read; empty if the next read must seek
    uint32_t m_skipFrames = 0;                // of the client format, to discard after a seek
    uint32_t m_decodeDelay = 0;               // frames before the sound that the converter does not drop by itself
    uint32_t m_seekPreroll = 0;               // frames to decode before a seek's target
    int64_t m_validFrames = std::numeric_limits<int64_t>::max();
};
