/*
 * Reads and writes AAC sound as a row of frames, each with a header of its own, which may follow
 * an ID3v2 tag. Opening takes the format and the channel layout from the first frame and looks no
 * further; findFrames later extends the packet table as far as a caller needs, going on where the
 * last packet ended. When writing, makeHeader derives each header from the data format, and the
 * first packet decides for all of them how the channels are stated. The magic cookie is not read
 * from the file but obtained from an encoder set up for the same sound.
 */
#include "kxfiles/Source/XStream/Formats/ADTSAudioFile.h"

#include <numeric>

#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"
#include "kxfiles/Source/XStream/Files/ID3Tags.h"
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"
#include "platform/audio/codecs/AudioConverter.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/audio/codecs/AudioSpecificConfig.h"

namespace {

// The longer header has a checksum of two bytes at its end. Both kinds are read, but makeHeader
// writes only the short one.
constexpr uint32_t kHeaderSize = 7, kHeaderWithChecksumSize = 9;
// The length field has 13 bits, so a frame has at most 8191 bytes including its header.
constexpr uint32_t kLongestFrame = (1 << 13) - 1;
// The position in this table is the rate number stored in the header, so the order must not
// change.
constexpr uint32_t kSampleRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000};

struct Channels {
    // Differs from the configuration number at the end of the table, where number 7 means eight
    // channels. Seven channels have no number.
    uint32_t count = 0;
    // The upper half identifies the arrangement and the lower half repeats the number of channels,
    // as in 124 << 16 | 6 for six.
    uint32_t layoutTag = 0;
};
// By the configuration number in the frame's header. For 0, the packet describes the channels.
constexpr Channels kConfigurations[] = {{}, {1, 100 << 16 | 1}, {2, 101 << 16 | 2}, {3, 114 << 16 | 3},
    {4, 116 << 16 | 4}, {5, 120 << 16 | 5}, {6, 124 << 16 | 6}, {8, 127 << 16 | 8}};

// By the number of channels in front, at the sides, at the back, and for low frequencies.
constexpr struct {
    uint32_t front, side, back, lfe, layoutTag;
} kDescribedLayouts[] = {{3, 0, 0, 0, 114 << 16 | 3}, {2, 0, 1, 0, 131 << 16 | 3}, {2, 0, 0, 1, 133 << 16 | 3},
    {3, 0, 1, 0, 116 << 16 | 4}, {2, 0, 2, 0, 108 << 16 | 4}, {3, 0, 2, 0, 120 << 16 | 5}, {3, 0, 2, 1, 124 << 16 | 6},
    {3, 2, 1, 0, 141 << 16 | 6}, {3, 2, 1, 1, 142 << 16 | 7}, {3, 2, 2, 0, 143 << 16 | 7}, {3, 2, 2, 1, 127 << 16 | 8},
    {3, 2, 3, 0, 144 << 16 | 8}};

// Encoders only produce the simplest type of AAC.
void setObjectType(std::vector<uint8_t>& cookie, uint8_t objectType)
{
    constexpr int kTypeShift = 3;
    MP4InputStream stream(cookie);
    std::unique_ptr<MP4Descriptor> parsed;
    MP4ParseDescriptor(stream, parsed);
    const auto* descriptor = dynamic_cast<const MP4ES_Descriptor*>(parsed.get());
    auto* const info = descriptor && descriptor->decoderConfig
        ? dynamic_cast<MP4DefaultDescriptor*>(descriptor->decoderConfig->decoderSpecificInfo.get())
        : nullptr;
    // Also reached if nothing was parsed, since a dynamic_cast of null gives null. The cookie then
    // stays as it is.
    if (!info || info->data.empty())
        return;
    // The type fills the upper five bits; the lower three belong to the next field and must
    // survive. With type 1, a first byte of 0x12 becomes 0x0A.
    info->data[0] = uint8_t(objectType << kTypeShift | (info->data[0] & ((1 << kTypeShift) - 1)));
    parsed->serialise(cookie);
}

}  // namespace

// ---- Opening

uint32_t ADTSAudioFile::FrameLength(std::span<const uint8_t> header)
{
    // A frame starts with twelve set bits. Without them, or with too few bytes, the length is 0,
    // which callers take as no frame.
    if (header.size() < kHeaderSize || header[0] != 0xFF || header[1] >> 4 != 0x0F)
        return 0;
    // The 13 bits are spread over three bytes: 0x80, 0x2E and 0x7F give 0 + 368 + 3 = 371 bytes.
    return (header[3] & 3U) << 11 | uint32_t(header[4]) << 3 | header[5] >> 5;
}

OSStatus ADTSAudioFile::OpenFromDataSource(uint32_t, uint32_t permissions)
{
    // More than a header, because a description of the channels would be in the packet behind it.
    constexpr size_t kEnoughForChannels = 60;
    if (!(permissions & kXStreamRead))
        return 0;
    ScanWindow window(*DataSource());
    m_dataOffset = ID3v2TagSize(*DataSource());
    const auto frame = window.at(m_dataOffset, kEnoughForChannels);
    // A read error is reported as such, so that it is not mistaken for a file of another kind.
    if (FrameLength(frame) == 0)
        return window.status() != 0 ? window.status() : OSStatus(kXStreamInvalidFile);

    CABitReader reader(frame);
    reader.SkipBits(16);
    // The header stores the object type less one in two bits. It is kept for the cookie.
    m_objectType = uint8_t(reader.ReadBits(2) + 1);
    const uint32_t rate = reader.ReadBits(4);
    reader.SkipBits(1);
    const uint32_t configuration = reader.ReadBits(3);
    uint32_t channels = kConfigurations[configuration].count;
    m_channelLayoutTag = kConfigurations[configuration].layoutTag;
    if (configuration == 0) {
        // 26 bits have been read so far. This moves on to the packet, by 30 bits after a short
        // header or 46 after one with a checksum.
        reader.SkipBits(headerSizeOf(frame) * 8 - reader.BitsRead());
        channels = readProgramConfig(reader);
    }
    // A rate number beyond the table does not stop the file from opening, but leaves its sample
    // rate at 0.
    UpdateDataFormat({.sampleRate = rate < std::size(kSampleRates) ? double(kSampleRates[rate]) : 0,
        .formatID = kFormatAAC,
        .framesPerPacket = 1024,
        .channelsPerFrame = channels});
    // One frame is enough for now, so opening does not depend on the length of the file.
    return findFrames(1);
}

// Returns the number of channels, or 0 if the packet does not begin with a description of them.
// The layout tag is cleared first and stays 0 if no known layout fits, even though the channels
// are counted.
uint32_t ADTSAudioFile::readProgramConfig(CABitReader& reader)
{
    constexpr uint32_t kProgramConfigElement = 5;
    m_channelLayoutTag = 0;
    if (reader.ReadBits(3) != kProgramConfigElement)
        return 0;
    audioformat::ProgramConfigInfo info;
    audioformat::ParseProgramConfigElement(reader, info);
    const auto channelsOf = [](const auto& elements) {
        // An element can be a pair: one single element and one pair in front make three channels.
        return std::accumulate(elements.begin(), elements.end(), 0U,
            [](uint32_t sum, const auto& element) { return sum + (element.isPair ? 2 : 1); });
    };
    const uint32_t front = channelsOf(info.front), side = channelsOf(info.side), back = channelsOf(info.back);
    for (const auto& layout : kDescribedLayouts)
        if (layout.front == front && layout.side == side && layout.back == back && layout.lfe == info.lfe.size())
            m_channelLayoutTag = layout.layoutTag;
    return info.numChannels();
}

// ---- Frames

OSStatus ADTSAudioFile::findFrames(int64_t wanted)
{
    constexpr uint8_t kMoreBlocks = 3;
    ScanWindow window(*DataSource());
    int64_t fileSize = 0;
    if (const OSStatus status = DataSource()->GetSize(fileSize))
        return status;
    // An existing table is kept, so that a later call continues it.
    if (!m_packetTable) {
        m_packetTable.emplace();
        m_maxPacketSize = 0;
    }
    // `wanted` is the total and not an addition: with three packets known, 5 finds two more.
    while (!m_isScanned && m_packetTable->size() < wanted) {
        const int64_t position = m_packetTable->size() > 0 ? m_packetTable->endOffset() : m_dataOffset;
        const auto header = window.at(position, kHeaderWithChecksumSize);
        if (window.status() != 0)
            return window.status();
        const uint32_t length = FrameLength(header);
        // The sound ends at the first incomplete frame.
        if (length == 0 || length <= headerSizeOf(header) || position + length > fileSize || m_packetTable->isFull()) {
            // Remembered, so that later calls do not try this place again.
            m_isScanned = true;
            break;
        }
        // These bits count the blocks of sound after the first. A frame with several would hold
        // more than the 1024 frames that the table adds for each packet.
        if (header[6] & kMoreBlocks)
            return kXStreamInvalidFile;
        m_packetTable->append({position, 0, length}, m_dataFormat.framesPerPacket);
        m_maxPacketSize = std::max(m_maxPacketSize, length);
        m_isScanned = position + length == fileSize;
    }
    return 0;
}

uint32_t ADTSAudioFile::headerSizeOf(std::span<const uint8_t> startOfFrame) const
{
    constexpr uint8_t kHasNoChecksum = 1;
    // The bit is set when there is no checksum: a second byte of 0xF1 means 7 bytes, 0xF0 means 9.
    return startOfFrame.size() > 1 && !(startOfFrame[1] & kHasNoChecksum) ? kHeaderWithChecksumSize : kHeaderSize;
}

// Counts everything behind the tag, headers included, so no frames have to be found first. Gives 0
// without a source or if its size cannot be read.
int64_t ADTSAudioFile::GetNumBytes()
{
    int64_t size = 0;
    return DataSource() && DataSource()->GetSize(size) == 0 ? std::max<int64_t>(size - m_dataOffset, 0) : 0;
}

// ---- Writing

OSStatus ADTSAudioFile::makeHeader(std::span<const uint8_t> packet, std::vector<uint8_t>& header)
{
    const auto* rate = std::ranges::find(kSampleRates, uint32_t(m_dataFormat.sampleRate));
    if (rate == std::end(kSampleRates))
        return kXStreamUnsupportedFormat;
    const size_t frameSize = packet.size() + kHeaderSize;
    // With the 7 bytes of the header, this leaves at most 8184 bytes for a packet.
    if (frameSize > kLongestFrame)
        return kXStreamInvalidPacket;

    const auto* configuration = std::ranges::find(kConfigurations, m_dataFormat.channelsPerFrame, &Channels::count);
    // Decided once, as only the first packet is examined for a description; later headers reuse
    // m_describesChannels. The packet table must already exist.
    if (m_packetTable->size() == 0) {
        CABitReader reader(packet);
        const bool isDescribed = m_dataFormat.channelsPerFrame > 2 && readProgramConfig(reader) > 0;
        if (!isDescribed)
            m_channelLayoutTag = configuration == std::end(kConfigurations) ? 0 : configuration->layoutTag;
        m_describesChannels = isDescribed;
    }
    // Without a description the header needs a number from the table. The entry with a count of 0
    // does not help, since number 0 refers to a description in the packet.
    if (!m_describesChannels && (configuration == std::end(kConfigurations) || configuration->count == 0))
        return kXStreamUnsupportedFormat;  // the channels could not be stored

    // Pairs of width and value in the order of the header. The widths add up to 56 bits, exactly
    // the seven bytes written below, so a change to one must be balanced by another.
    const uint64_t fields[][2] = {{12, 0xFFF}, {1, 1}, {2, 0}, {1, 1}, {2, 1}, {4, uint64_t(rate - kSampleRates)},
        {1, 0}, {3, m_describesChannels ? 0 : uint64_t(configuration - kConfigurations)}, {4, 0}, {13, frameSize},
        {11, 0}, {2, 0}};
    uint64_t bits = 0;
    for (const auto& [width, value] : fields)
        bits = bits << width | value;
    // Writes the highest byte first, with shifts from 48 down to 0.
    for (int shift = 8 * (int(kHeaderSize) - 1); shift >= 0; shift -= 8)
        header.push_back(uint8_t(bits >> shift));
    return 0;
}

// ---- Cookie and layout

OSStatus ADTSAudioFile::GetMagicCookieDataInfo(XStreamPropertyInfo& info)
{
    std::vector<uint8_t> cookie;
    // The size is known only once the cookie exists, so it is created here. If that fails, the
    // size is 0.
    const OSStatus status = GetMagicCookieData(cookie);
    info = {uint32_t(cookie.size()), false};
    return status;
}

// Returns the cookie that an encoder would create for the same sound.
OSStatus ADTSAudioFile::GetMagicCookieData(std::vector<uint8_t>& cookie)
{
    // Setting up an encoder is needed only once, because the result is kept for later calls.
    if (m_magicCookie.empty()) {
        std::unique_ptr<AudioConverter> encoder;
        const auto samples =
            audioformat::linearPCM(m_dataFormat.sampleRate, m_dataFormat.channelsPerFrame, 32, kPCMIsFloat);
        if (const OSStatus status = AudioConverter::make(samples, m_dataFormat, encoder))
            return status;
        const CAChannelLayout layout {AudioChannelLayoutTag(m_channelLayoutTag)};
        const auto speakers = audioformat::speakersOf(layout.Layout());
        // Both sides get the same speakers, so that the cookie describes the layout of the file
        // itself.
        encoder->setInputSpeakers(speakers);
        encoder->setOutputSpeakers(speakers);
        m_magicCookie = encoder->compressionCookie();
        setObjectType(m_magicCookie, m_objectType);
    }
    cookie = m_magicCookie;
    return 0;
}

OSStatus ADTSAudioFile::GetChannelLayoutInfo(XStreamPropertyInfo& info)
{
    info = {sizeof(AudioChannelLayout), false};
    return 0;
}

OSStatus ADTSAudioFile::GetChannelLayout(std::vector<uint8_t>& layout)
{
    const CAChannelLayout own {AudioChannelLayoutTag(m_channelLayoutTag)};
    layout.assign(own.Bytes().begin(), own.Bytes().end());
    // GetProperty insists on a cell of exactly this size, so the result must match what
    // GetChannelLayoutInfo announces.
    layout.resize(sizeof(AudioChannelLayout));
    return 0;
}
