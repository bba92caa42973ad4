#include "kxfiles/Source/XStream/Formats/AC3AudioFile.h"

#include "platform/audio/codecs/CABitReader.h"

namespace {

constexpr uint32_t kSampleRates[] = {48000, 44100, 32000};

bool isFrame(std::span<const uint8_t> start) { return start.size() >= 2 && start[0] == 0x0B && start[1] == 0x77; }

// Returns 0 if the header is damaged.
uint32_t frameSize(std::span<const uint8_t> header)
{
    constexpr uint32_t kBitRates[] = {
        32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 448, 512, 576, 640};
    constexpr uint32_t kSamplesInWord = 1536 * 1000 / 16;  // of a stream of 1 kbit/s
    if (header.size() < 5 || !isFrame(header))
        return 0;
    const uint32_t rate = header[4] >> 6, code = header[4] & 0x3F;
    if (rate >= std::size(kSampleRates) || code / 2 >= std::size(kBitRates))
        return 0;
    // At 44100 Hz the size is no whole number of words, so each bit rate has two sizes.
    const uint32_t words = kBitRates[code / 2] * kSamplesInWord / kSampleRates[rate];
    return 2 * (words + (kSampleRates[rate] == 44100 ? code % 2 : 0));
}

int64_t findFrame(ScanWindow& window, int64_t start)
{
    for (int64_t position = start; position <= start + kLongestSearch; ++position) {
        const auto bytes = window.at(position, 5);
        if (bytes.size() < 5)
            return -1;
        if (frameSize(bytes) > 0)
            return position;
    }
    return -1;
}

}  // namespace

OSStatus AC3AudioFile::OpenFromDataSource(uint32_t, uint32_t permissions)
{
    constexpr size_t kHeaderSize = 8;
    constexpr uint32_t kChannelsOfMode[] = {2, 1, 2, 3, 3, 4, 4, 5};
    if (!(permissions & kXStreamRead))
        return 0;
    ScanWindow window(*DataSource());
    const auto header = window.at(0, kHeaderSize);
    if (window.status() != 0)
        return window.status();
    if (header.size() < kHeaderSize || frameSize(header) == 0)
        return kXStreamInvalidFile;

    CABitReader reader(header);
    reader.SkipBits(48);
    const uint32_t mode = reader.ReadBits(3);
    if (mode % 2 == 1 && mode != 1)
        reader.SkipBits(2);  // how loud the centre is
    if (mode >= 4)
        reader.SkipBits(2);  // how loud the surround speakers are
    if (mode == 2)
        reader.SkipBits(2);  // whether surround sound is hidden in two channels
    UpdateDataFormat({.sampleRate = double(kSampleRates[header[4] >> 6]),
        .formatID = kFormatAC3,
        .framesPerPacket = 1536,
        .channelsPerFrame = kChannelsOfMode[mode] + reader.ReadBits(1)});
    return findAllFrames();
}

// Bytes between two frames belong to neither.
OSStatus AC3AudioFile::findFrames(int64_t)
{
    ScanWindow window(*DataSource());
    m_packetTable.emplace();
    m_maxPacketSize = 0;
    int64_t total = 0;
    for (int64_t position = findFrame(window, m_dataOffset); position >= 0 && !m_packetTable->isFull();) {
        const uint32_t size = frameSize(window.at(position, 5));
        if (window.at(position + size - 1, 1).empty())
            break;  // the file ends within the frame
        m_packetTable->append({position, 0, size}, m_dataFormat.framesPerPacket);
        m_maxPacketSize = std::max(m_maxPacketSize, size);
        total += size;
        position = findFrame(window, position + size);
    }
    SetNumBytes(total);
    m_isScanned = window.status() == 0;
    if (!m_isScanned)
        m_packetTable.reset();
    return window.status();
}
