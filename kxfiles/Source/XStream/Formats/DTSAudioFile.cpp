/*
 * Opens a file of DTS frames by reading the format from the first frame and expecting each later
 * frame to have the same size. OpenFromDataSource checks the start of the file and sets the data
 * format, which findFrames then needs to fill the packet table.
 */
#include "kxfiles/Source/XStream/Formats/DTSAudioFile.h"

#include "kxfiles/Source/XStream/Formats/FramedAudioFile.h"
#include "platform/audio/codecs/CABitReader.h"

namespace {

constexpr uint32_t kFrameStart = 0x7FFE8001;

bool isFrame(std::span<const uint8_t> start)
{
    return start.size() >= 4 && bytes::loadBig<uint32_t>(start.data()) == kFrameStart;
}

AudioStreamBasicDescription describe(std::span<const uint8_t> frame)
{
    // The 6 bits of the arrangement can exceed this table, which then gives 0 channels. The 4 bits
    // of the rate always fit the 16 entries below.
    constexpr uint32_t kChannels[] = {1, 2, 2, 2, 2, 3, 3, 4, 4, 5, 6, 6, 6, 7, 8, 8};
    constexpr uint32_t kSampleRates[] = {
        0, 8000, 16000, 32000, 0, 0, 11025, 22050, 44100, 0, 0, 12000, 24000, 48000, 0, 0};
    CABitReader reader(frame);
    reader.SkipBits(32 + 7);
    // Both fields store one less than their value: 15 means 16 blocks, or 512 frames, and 1005
    // means 1006 bytes.
    const uint32_t blocks = reader.ReadBits(7) + 1, size = reader.ReadBits(14) + 1;
    const uint32_t arrangement = reader.ReadBits(6), rate = reader.ReadBits(4);
    return {.sampleRate = double(kSampleRates[rate]),
        .formatID = kFormatDTSInFiles,
        .bytesPerPacket = size,
        .framesPerPacket = blocks * 32,
        .channelsPerFrame = arrangement < std::size(kChannels) ? kChannels[arrangement] : 0};
}

}  // namespace

OSStatus DTSAudioFile::OpenFromDataSource(uint32_t, uint32_t permissions)
{
    constexpr size_t kHeaderSize = 15;
    if (!(permissions & kXStreamRead))
        return 0;
    ScanWindow window(*DataSource());
    const auto frame = window.at(0, kHeaderSize);
    if (window.status() != 0)
        return window.status();
    if (frame.size() < kHeaderSize || !isFrame(frame))
        return kXStreamInvalidFile;
    UpdateDataFormat(describe(frame));
    return findFrames();
}

// Stops at the first frame that is missing or has another size.
OSStatus DTSAudioFile::findFrames()
{
    ScanWindow window(*DataSource());
    const uint32_t size = m_dataFormat.bytesPerPacket;
    m_packetTable.emplace();
    m_maxPacketSize = size;
    // Looking at the last byte keeps out a frame that the file cuts off. With frames of 1006 bytes
    // in a file of 2500, the third would need byte 3017, so two are found.
    while (!m_packetTable->isFull() && isFrame(window.at(m_packetTable->endOffset(), 4))
        && !window.at(m_packetTable->endOffset() + size - 1, 1).empty())
        m_packetTable->append({m_packetTable->endOffset(), 0, size}, m_dataFormat.framesPerPacket);
    SetNumBytes(m_packetTable->endOffset());
    SetNumPackets(m_packetTable->size());
    return window.status();
}
