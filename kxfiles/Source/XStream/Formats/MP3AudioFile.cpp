#include "kxfiles/Source/XStream/Formats/MP3AudioFile.h"

#include <array>
#include <cmath>

#include "kxfiles/Source/XStream/Files/ID3Tags.h"
#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"
#include "platform/base/Log.h"

using bytes::fourCC;
using bytes::loadBig;

namespace {

constexpr int64_t kNone = -1;
constexpr int64_t kID3v1Size = 128;
constexpr size_t kHeaderSize = 4;
constexpr uint32_t kShortestFrame = 24, kLongestFrame = 1441;
constexpr uint32_t kFramesAddedByEncoders = 2443, kFramesAddedAtTheEnd = 1992;

}  // namespace

// The four header bytes of a frame.
struct MP3AudioFile::Frame {
    explicit Frame(std::span<const uint8_t> bytes) : word(bytes.size() >= 4 ? loadBig<uint32_t>(bytes.data()) : 0) {}

    // Of any layer.
    bool isFrame() const
    {
        return word >> 21 == 0x7FF && layerBits() != 0 && (word >> 12 & 15) != 15 && (word >> 10 & 3) != 3;
    }
    bool isLayer3() const { return isFrame() && layerBits() == 1; }
    int version() const { return !(word >> 20 & 1) ? MPEG25 : word >> 19 & 1 ? MPEG1 : MPEG2; }
    bool isMono() const { return (word >> 6 & 3) == 3; }
    uint32_t sampleRate(int version) const
    {
        constexpr uint32_t kRates[] = {44100, 48000, 32000, 1};
        return kRates[word >> 10 & 3] >> (version - 1);
    }
    // In kbit/s; 0 for a frame of any length.
    uint32_t bitRate(int version) const
    {
        constexpr uint16_t kRates[2][16] = {{0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 0},
            {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 0}};
        return kRates[version == MPEG1 ? 0 : 1][word >> 12 & 15];
    }
    double exactLength(int version) const
    {
        return (version == MPEG1 ? 144000.0 : 72000.0) * bitRate(version) / std::max(sampleRate(version), 1U);
    }
    // 0 if the frame does not state it.
    uint32_t length(int version) const
    {
        return isLayer3() && bitRate(version) > 0 ? uint32_t(exactLength(version)) + (word >> 9 & 1) : 0;
    }
    // Whether version, layer and sample rate are the same.
    bool isLike(const Frame& other) const
    {
        constexpr uint32_t kSameInAllFrames = 0xFFFE0C00;
        return ((word ^ other.word) & kSameInAllFrames) == 0;
    }

    const uint32_t word;

private:
    uint32_t layerBits() const { return word >> 17 & 3; }
};

// ---- Opening

OSStatus MP3AudioFile::OpenFromDataSource(uint32_t flags, uint32_t permissions)
{
    constexpr uint32_t kLowestMonoRate = 20, kLowestStereoRate = 40;
    if (!(permissions & kXStreamRead))
        return 0;
    if (!(xstream::preferences::switches() & xstream::preferences::kReadsMP3))
        return kXStreamUnsupportedFormat;
    ScanWindow window(*DataSource());
    const int64_t start = skipTags(), end = dataEnd();
    const Frame atStart(window.at(start, kHeaderSize));
    const uint32_t length = atStart.length(atStart.version());
    // A recorded stream may begin within a frame, with bytes that look like another one.
    m_dataOffset = searchFrame(window, start, start + (length > 0 ? length : kLongestFrame), end);
    // A file of another layer must not be searched for what looks like a frame.
    if (m_dataOffset == kNone)
        m_dataOffset = start == 0 && atStart.isFrame() ? 0 : findFrame(window, start, end);
    if (m_dataOffset == kNone)
        return window.status() != 0 ? window.status() : OSStatus(kFileEnd);
    if (const OSStatus status = readFirstFrame(window))
        return status;

    if (m_hasXingHeader) {
        const uint32_t headerLength = Frame(window.at(m_dataOffset, kHeaderSize)).length(m_version);
        m_dataOffset = findFrame(window, m_dataOffset + headerLength, end);
        if (m_dataOffset == kNone)
            return window.status() != 0 ? window.status() : OSStatus(kFileEnd);
    }
    if (const OSStatus status = readLength(flags & kXStreamAcceptsEstimates))
        return status;
    // A first frame that only has the counts may be much shorter than the others.
    if (m_saysFrameCount && m_estimatedFrames > 0)
        m_bitRate = std::max(m_bitRate, averageBitRate(GetNumBytes()));
    const uint32_t lowestRate = m_dataFormat.channelsPerFrame == 1 ? kLowestMonoRate : kLowestStereoRate;
    if (m_exactLength && m_bitRate > lowestRate)
        return 0;
    logMessage("Unsupported MP3 file: %s", m_path.c_str());
    return refuse(m_exactLength ? XStreamRefusal::BitRate : XStreamRefusal::UnknownLength);
}

int64_t MP3AudioFile::skipTags()
{
    std::array<uint8_t, 4> start {};
    int64_t size = 0;
    m_hasID3v1 = DataSource()->GetSize(size) == 0 && size >= kID3v1Size
        && DataSource()->ReadExactly(size - kID3v1Size, start) == 0
        && loadBig<uint32_t>(start.data()) >> 8 == fourCC("TAG ") >> 8;
    m_id3v2Length = ID3v2TagSize(*DataSource());
    return m_id3v2Length;
}

// The first frame from `start` on, where one is expected; kNone when there is none.
int64_t MP3AudioFile::findFrame(ScanWindow& window, int64_t start, int64_t end)
{
    const bool isThere =
        start + int64_t(kHeaderSize) <= end && Frame(window.at(start, kHeaderSize)).length(m_version) > 0;
    return isThere ? start : searchFrame(window, start, start + kLongestSearch, end);
}

// The first frame that begins from `start` to `last`; kNone when there is none. Pictures in tags, and the sound itself,
// contain bytes that look like a header. So one only counts when another of its kind follows its frame, or the end.
int64_t MP3AudioFile::searchFrame(ScanWindow& window, int64_t start, int64_t last, int64_t end)
{
    last = std::min(last, end - int64_t(kHeaderSize));
    for (int64_t position = start; position <= last; ++position) {
        const auto bytes = window.at(position, kHeaderSize);
        if (bytes.size() < kHeaderSize)
            return kNone;
        if (bytes[0] != 0xFF)
            continue;
        const Frame header(bytes);
        const uint32_t length = header.length(header.version());
        if (length == 0)
            continue;
        const auto frame = window.at(position, length + kHeaderSize);
        if (position + length == end || (frame.size() > length && header.isLike(Frame(frame.subspan(length)))))
            return position;
    }
    return kNone;
}

OSStatus MP3AudioFile::readFirstFrame(ScanWindow& window)
{
    constexpr uint32_t kLowestRateOfLongFrames = 24000;
    const Frame header(window.at(m_dataOffset, kHeaderSize));
    m_version = header.version();
    m_bitRate = header.bitRate(m_version);
    const uint32_t length = header.length(m_version);
    if (length == 0)
        return kXStreamUnsupportedFormat;
    m_packetSizeUpperBound = length + 8;
    estimateLength(window.at(m_dataOffset, length), header);
    const uint32_t sampleRate = header.sampleRate(m_version);
    return UpdateDataFormat({.sampleRate = double(sampleRate),
        .formatID = kFormatMP3,
        .framesPerPacket = sampleRate <= kLowestRateOfLongFrames ? 576U : 1152U,
        .channelsPerFrame = header.isMono() ? 1U : 2U});
}

// The first frame often has no sound, but says how many frames follow: as 'Xing' in files with a variable bit rate, and
// as 'Info' in others, where its own bit rate can be another one. Without it, all frames are taken to be as long as the
// first.
void MP3AudioFile::estimateLength(std::span<const uint8_t> firstFrame, const Frame& header)
{
    constexpr uint32_t kHasFrameCount = 1, kHasByteCount = 2, kLargestPacket = 1448;
    constexpr int64_t kPacketsInDoubt = 128;
    const uint32_t samplesInFrame = m_version == MPEG1 ? 1152 : 576;
    const size_t place = m_version == MPEG1 ? (header.isMono() ? 21 : 36) : (header.isMono() ? 13 : 21);
    ByteReader reader(firstFrame);
    reader.skip(place);
    const auto tag = reader.read<uint32_t>();
    m_hasXingHeader = tag == fourCC("Xing") || tag == fourCC("Info");
    const auto flags = reader.read<uint32_t>();
    const auto count = reader.read<uint32_t>();
    if (m_hasXingHeader)
        m_packetSizeUpperBound = kLargestPacket;
    if (m_hasXingHeader && flags & kHasFrameCount && !reader.failed()) {
        // Files that were cut or joined still have the header from before. Tags at the end make little difference.
        const int64_t size = GetNumBytes(), sizeBefore = flags & kHasByteCount ? reader.read<uint32_t>() : size;
        m_saysFrameCount = std::abs(size - sizeBefore) <= size / 64 && count <= size / kShortestFrame;
        m_estimatedPackets = count;
        m_estimatedFrames = int64_t(count) * samplesInFrame;
        if (m_saysFrameCount)
            readEncoderDelay(firstFrame.subspan(place), flags);
    } else {
        const auto frames = int64_t(double(GetNumBytes()) / header.exactLength(m_version));
        m_estimatedPackets = std::max<int64_t>(frames - kPacketsInDoubt, 0);
        m_estimatedFrames = frames * samplesInFrame;
    }
}

// After these counts, many encoders state how many frames they have added at both ends. `header` begins with 'Xing' or
// 'Info'.
void MP3AudioFile::readEncoderDelay(std::span<const uint8_t> header, uint32_t flags)
{
    constexpr size_t kSizeOfFields[] = {4, 4, 100, 4};  // of the frame count, byte count, table and quality, if there
    constexpr size_t kFromNameToDelay = 21;
    constexpr uint32_t kDecoderDelay = 529;  // frames that every decoder adds at the start
    ByteReader reader(header);
    reader.skip(8);
    for (size_t field = 0; field < std::size(kSizeOfFields); ++field)
        reader.skip(flags >> field & 1 ? kSizeOfFields[field] : 0);
    const auto encoder = reader.read<uint32_t>();
    reader.skip(kFromNameToDelay - sizeof encoder);
    const auto stored = reader.readBytes(3);
    const bool isKnown = encoder == fourCC("LAME") || encoder == fourCC("Lavf") || encoder == fourCC("Lavc");
    if (!isKnown || reader.failed())
        return;
    const uint32_t delay = uint32_t(stored[0]) << 4 | stored[1] >> 4, padding = (stored[1] & 15U) << 8 | stored[2];
    if (m_estimatedFrames > delay + padding)
        m_statedLength = {
            m_estimatedFrames - delay - padding, delay + kDecoderDelay, padding - std::min(padding, kDecoderDelay)};
}

OSStatus MP3AudioFile::readLength(bool acceptsEstimate)
{
    using namespace xstream::info;
    CADictionary tags;
    GetInfoDictionary(tags);
    if (const auto frames = tags.GetSInt64(kExactDuration)) {
        m_exactLength = {std::max<int64_t>(*frames, 0), uint32_t(tags.GetSInt32(kEncodingDelay).value_or(0)),
            uint32_t(tags.GetSInt32(kEncodingDrain).value_or(0))};
    } else if (acceptsEstimate) {
        if (const OSStatus status = m_saysFrameCount ? 0 : countFrames())
            return status;
        m_exactLength = m_statedLength.value_or(ExactLength {.frames = m_estimatedFrames});
    }
    return 0;
}

// With a variable bit rate, the first frame says nothing of the others: it is often silent, and then very short.
OSStatus MP3AudioFile::countFrames()
{
    if (const OSStatus status = findAllFrames())
        return status;
    m_estimatedFrames = m_packetTable->numFrames();
    if (m_estimatedFrames > 0)
        m_bitRate = averageBitRate(m_packetTable->endOffset() - m_dataOffset);
    return 0;
}

uint32_t MP3AudioFile::averageBitRate(int64_t numBytes) const
{
    return uint32_t(std::lround(8 * double(numBytes) / 1000 * m_dataFormat.sampleRate / double(m_estimatedFrames)));
}

// ---- Frames

OSStatus MP3AudioFile::findFrames(int64_t wanted)
{
    ScanWindow window(*DataSource());
    int64_t fileSize = 0;
    if (const OSStatus status = DataSource()->GetSize(fileSize))
        return status;  // its disk was unplugged
    if (!m_packetTable) {
        m_packetTable.emplace();
        m_maxPacketSize = 0;
        m_exactEnd = 0;
    }
    const int64_t end = dataEnd();
    while (!m_isScanned && m_packetTable->size() < wanted) {
        const int64_t position = m_packetTable->size() > 0 ? m_packetTable->endOffset() : m_dataOffset;
        const Frame header(window.at(position, kHeaderSize));
        const uint32_t length = header.length(m_version);
        if (length == 0 || position + length > end || m_packetTable->isFull()) {
            m_isScanned = true;
            break;
        }
        // Bytes between two frames are counted as part of the first one. So are frames that do not state their length.
        const int64_t next = findFrame(window, position + length, end);
        m_isScanned = next == kNone;
        appendPacket(position, m_isScanned ? length : uint32_t(next - position), header.sampleRate(m_version));
    }
    if (window.status() == 0)
        return 0;
    m_packetTable.reset();
    m_isScanned = false;
    return window.status();
}

void MP3AudioFile::appendPacket(int64_t position, uint32_t size, uint32_t sampleRate)
{
    m_exactEnd += m_dataFormat.framesPerPacket * m_dataFormat.sampleRate / sampleRate;
    const auto frames = uint32_t(std::llround(m_exactEnd) - m_packetTable->numFrames());
    m_packetTable->append({position, frames, size}, 0);
    m_maxPacketSize = std::max(m_maxPacketSize, size);
}

OSStatus MP3AudioFile::PacketToFrame(int64_t packet, int64_t& frame)
{
    if (const OSStatus status = findFrames(packet + 1))
        return status;
    const auto first = m_packetTable->firstFrameOf(packet);
    frame = first.value_or(0);
    return first ? 0 : XStreamFile::PacketToFrame(packet, frame);
}

OSStatus MP3AudioFile::FrameToPacket(int64_t frame, int64_t& packet, uint32_t& frameOffset)
{
    const auto missingFrames = [&] { return frame + 1 - (m_packetTable ? m_packetTable->numFrames() : 0); };
    while (!m_isScanned && missingFrames() > 0) {
        const int64_t known = m_packetTable ? m_packetTable->size() : 0;
        if (const OSStatus status = findFrames(known + missingFrames() / m_dataFormat.framesPerPacket + 1))
            return status;
    }
    const auto found = m_packetTable ? m_packetTable->packetAt(frame) : std::nullopt;
    if (!found)
        return XStreamFile::FrameToPacket(frame, packet, frameOffset);
    packet = *found;
    frameOffset = uint32_t(frame - *m_packetTable->firstFrameOf(packet));
    return 0;
}

int64_t MP3AudioFile::dataEnd()
{
    int64_t size = 0;
    return DataSource() && DataSource()->GetSize(size) == 0 ? size - (m_hasID3v1 ? kID3v1Size : 0) : 0;
}

int64_t MP3AudioFile::GetNumBytes() { return std::max<int64_t>(dataEnd() - m_dataOffset, 0); }

// ---- Properties

bool MP3AudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    constexpr uint32_t kMP3InWAVE = fourCC("ms\0\x55");
    return format.formatID == kFormatMP3 || format.formatID == kMP3InWAVE;
}

OSStatus MP3AudioFile::GetProperty(uint32_t id, XStreamPropertyCell cell)
{
    switch (id) {
    case kXStreamPacketSizeUpperBound: return cell.put(m_packetSizeUpperBound);
    case kXStreamEstimatedPacketCount: return cell.put(m_estimatedPackets);
    case kXStreamFrameCount:
        return cell.put(m_exactLength
                ? m_exactLength->frames
                : std::max<int64_t>(m_estimatedPackets * m_dataFormat.framesPerPacket - kFramesAddedByEncoders, 0));
    case kXStreamEncodingDelay: return cell.put(m_exactLength ? m_exactLength->delay : 0U);
    case kXStreamEncodingDrain: return cell.put(m_exactLength ? m_exactLength->drain : kFramesAddedAtTheEnd);
    default: return FramedAudioFile::GetProperty(id, cell);
    }
}

OSStatus MP3AudioFile::GetInfoDictionary(CADictionary& dictionary)
{
    using namespace xstream::info;
    const auto seconds = int64_t(double(m_estimatedFrames) / std::max(m_dataFormat.sampleRate, 1.0));
    if (seconds > 0)
        dictionary.SetValue(kDuration, formatDecimal(double(seconds)));
    if (m_bitRate > 0)
        dictionary.SetValue("nominal bit rate", std::to_string(m_bitRate));
    if (m_id3v2Length > 0)
        ReadID3v2Tag(dictionary, 0, *DataSource());
    else if (m_hasID3v1)
        ReadID3v1Tag(dictionary, *DataSource());
    return 0;
}

OSStatus MP3AudioFile::InitializeDataSource()
{
    constexpr uint8_t kEmptyTag[10] = {'I', 'D', '3', 3};
    FramedAudioFile::InitializeDataSource();
    if (const OSStatus status = DataSource()->WriteExactly(0, kEmptyTag))
        return status;
    m_dataOffset = m_id3v2Length = sizeof kEmptyTag;
    return 0;
}
