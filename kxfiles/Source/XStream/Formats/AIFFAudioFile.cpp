/*
 * Reads and writes the parts of AIFF and AIFF-C files that describe the sound, on top of the chunk
 * handling of XStreamChunkedFile. On opening, ParseChunks() checks the container, scans the
 * chunks, reads COMM into a Common and turns that into the stream description and the packet
 * count. For a new file, WriteHeader() stores COMM from m_dataFormat, and UpdateSize() later
 * patches only the count inside it. m_fileType decides throughout whether a compression type is
 * expected or written, so it must be right before COMM is touched.
 */
#include "kxfiles/Source/XStream/Formats/AIFFAudioFile.h"

#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/ExtendedRate.h"
#include "platform/base/TextEncoding.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kCommonChunk = fourCC("COMM");
constexpr uint32_t kSoundChunk = fourCC("SSND");
constexpr uint32_t kCookieChunk = fourCC("wave");

// The chunk's header, an offset that is ignored, and a block size.
constexpr int64_t kSoundHeaderSize = 16;
constexpr size_t kRateSize = 10;
constexpr uint32_t kAIFCVersion1 = 0xA2805140;

enum class Endianness { Big, Little, AsTheCookieSays };

struct PCMType {
    uint32_t compressionType;
    uint32_t bits;  // 0: the COMM chunk's sample size
    uint32_t flags;
    Endianness endianness;
};

// StreamDescriptionFromCommon() takes a compression type that is not listed here for a codec. A
// plain AIFF file has no compression type and is looked up as 'NONE'. A nonzero number of bits
// overrides COMM: 'in24' gives 24 bits whatever sample size is stored there.
constexpr PCMType kPCMTypes[] = {
    {fourCC("NONE"), 0, kPCMIsSigned, Endianness::AsTheCookieSays},
    {fourCC("twos"), 0, kPCMIsSigned, Endianness::Big},
    {fourCC("raw "), 0, 0, Endianness::Big},
    {fourCC("sowt"), 16, kPCMIsSigned, Endianness::Little},
    {fourCC("in24"), 24, kPCMIsSigned, Endianness::AsTheCookieSays},
    {fourCC("in32"), 32, kPCMIsSigned, Endianness::AsTheCookieSays},
    {fourCC("23ni"), 32, kPCMIsSigned, Endianness::Little},
    {fourCC("fl32"), 32, kPCMIsFloat, Endianness::AsTheCookieSays},
    {fourCC("FL32"), 32, kPCMIsFloat, Endianness::AsTheCookieSays},
    {fourCC("fl64"), 64, kPCMIsFloat, Endianness::Big},
    {fourCC("FL64"), 64, kPCMIsFloat, Endianness::Big},
};

// The cookie of linear PCM is a format atom of 12 bytes and an endianness atom.
bool saysLittleEndian(std::span<const uint8_t> cookie)
{
    // The format atom fills bytes 0 to 11, and the size and type of the endianness atom the next
    // 8, so its value starts at 12 + 8 = 20.
    constexpr size_t kFlagOffset = 20;
    ByteReader reader(cookie);
    reader.skip(kFlagOffset);
    return reader.read<int16_t>() != 0;
}

// Readers derive the number of bytes per sample from this, so it must not round down to fewer bytes.
uint32_t sampleSizeOf(const AudioStreamBasicDescription& format)
{
    // Compressed sound has no fixed width per sample, and without channels the division below
    // would be by zero.
    if (format.formatID != kLinearPCM || format.channelsPerFrame == 0)
        return format.bitsPerChannel;
    // 20 bits in 3 bytes stay 20, because (20 + 7) / 8 = 3. 24 bits in 4 bytes need only 3, so 32
    // is stored and readers still step by 4 bytes.
    const uint32_t width = format.bytesPerFrame / format.channelsPerFrame;
    return (format.bitsPerChannel + 7) / 8 == width ? format.bitsPerChannel : 8 * width;
}

uint32_t compressionTypeOf(const AudioStreamBasicDescription& format)
{
    // The ID of a codec serves directly as its compression type.
    if (format.formatID != kLinearPCM)
        return format.formatID;
    const uint32_t bits = sampleSizeOf(format);
    if (format.formatFlags & kPCMIsFloat)
        return bits == 32 ? fourCC("fl32") : bits == 64 ? fourCC("fl64") : kLinearPCM;
    if (!(format.formatFlags & kPCMIsSigned))
        return fourCC("raw ");
    // This uses the size from sampleSizeOf(), so 24 bits in 4 bytes become 'in32'. Sizes without a
    // type of their own, such as 8 or 20, become 'NONE', for which the reader takes the size from
    // COMM.
    return bits == 16 ? fourCC("twos") : bits == 24 ? fourCC("in24") : bits == 32 ? fourCC("in32") : fourCC("NONE");
}

std::string GetCompressionName(const AudioStreamBasicDescription& format)
{
    return audioformat::nameOf(format).value_or("unknown");
}

}  // namespace

// The fields of COMM in the order of the file, without the name of the compression. UpdateSize()
// finds the count by the size of numChannels, so that member must stay as wide as its field in the
// file.
struct AIFFAudioFile::Common {
    int16_t numChannels = 0;
    uint32_t numSampleFrames = 0;  // of compressed sound: its packets
    int16_t sampleSize = 0;
    double sampleRate = 0;
    uint32_t compressionType = 0;
};

AIFFAudioFile::AIFFAudioFile(uint32_t fileType)
    : XStreamChunkedFile(fileType,
        {.container = fourCC("FORM"), .data = kSoundChunk, .cookie = kCookieChunk, .channelLayout = fourCC("CHAN")},
        kSoundHeaderSize, ByteOrder::Big)
{
}

bool AIFFAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    // Without a compression type, readers assume signed integers.
    if (!isAIFC()
        && (format.formatID != kLinearPCM || (format.formatFlags & (kPCMIsFloat | kPCMIsSigned)) != kPCMIsSigned))
        return false;
    // Little-endian samples of more than 8 bits pass only without write permission. Up to 8 bits
    // there is no byte order to get wrong.
    return format.formatID != kLinearPCM || format.formatFlags & kPCMIsBigEndian || format.bitsPerChannel <= 8
        || !HasWritePermission();
}

// ---- Reading

OSStatus AIFFAudioFile::ParseChunks()
{
    Container container;
    if (const OSStatus status = ReadContainer(container))
        return status;
    // The type in the file replaces the one given to the constructor. This must come before
    // readCommon(), which asks isAIFC() how many bytes to read.
    m_fileType = container.formType;
    if (m_fileType != fourCC("AIFF") && !isAIFC())
        return kFileBadParameter;
    // kFileEnd is tolerated, so a file that stops early can still be opened if the chunks needed
    // below were found.
    if (const OSStatus status = ScanChunks(std::min(container.end, container.fileSize), container.fileSize);
        status != 0 && status != kFileEnd)
        return status;
    // No sample could follow a header that is itself cut off. A file without a sound chunk passes
    // this test.
    if (const auto* sound = FindChunk(kSoundChunk); sound && sound->size < kSoundHeaderSize)
        return kXStreamInvalidFile;

    Common common;
    // An end of file inside COMM means damage, so it is not passed on as an ordinary end of data.
    if (const OSStatus status = readCommon(common))
        return status == kFileEnd ? kXStreamInvalidFile : status;
    AudioStreamBasicDescription format;
    if (const OSStatus status = StreamDescriptionFromCommon(common, format))
        return status;
    m_maxPacketSize = format.bytesPerPacket;
    UpdateDataFormat(format);
    // A recorder that lost power has not stored the count.
    const bool isUncounted = common.numSampleFrames == 0 && format.formatID == kLinearPCM;
    // Packets without a fixed size count as 1 byte here. That avoids a division by zero and still
    // gives an upper limit, as a packet takes at least one byte.
    const int64_t packets = GetNumBytes() / std::max(format.bytesPerPacket, 1U);
    // The stored count may not exceed what the sound chunk holds: with 4000 bytes in packets of 4,
    // a count of 1200 becomes 1000. An uncounted recording gets the 1000 directly.
    SetNumPackets(isUncounted ? packets : std::min<int64_t>(common.numSampleFrames, packets));
    return 0;
}

OSStatus AIFFAudioFile::readCommon(Common& common)
{
    // Channels, frames, sample size and rate take 2 + 4 + 2 + 10 bytes. The compression type of
    // AIFF-C adds 4, and the name after it is not read.
    constexpr int64_t kFieldsSize = 18;
    const auto* chunk = FindChunk(kCommonChunk);
    if (!chunk)
        return kXStreamInvalidFile;
    std::vector<uint8_t> content;
    if (const OSStatus status =
            DataSource()->ReadBlock(ContentOffset(*chunk), kFieldsSize + (isAIFC() ? 4 : 0), content))
        return status;
    ByteReader reader(content);
    common.numChannels = reader.read<int16_t>();
    common.numSampleFrames = reader.read<uint32_t>();
    common.sampleSize = reader.read<int16_t>();
    common.sampleRate = loadExactExtendedRate(reader.readBytes(kRateSize).data());
    common.compressionType = isAIFC() ? reader.read<uint32_t>() : fourCC("NONE");
    return 0;
}

OSStatus AIFFAudioFile::StreamDescriptionFromCommon(const Common& common, AudioStreamBasicDescription& format)
{
    // The casts below would turn -1 into 4294967295 channels or bits.
    if (common.numChannels < 0 || common.sampleSize < 0)
        return kXStreamUnsupportedFormat;
    // Both branches need the cookie: linear PCM for its byte order, a codec for completing its
    // description.
    std::vector<uint8_t> cookie;
    if (const OSStatus status = ReadOptionalChunk(kCookieChunk, cookie))
        return status;

    const auto* type = std::ranges::find(kPCMTypes, common.compressionType, &PCMType::compressionType);
    if (type == std::end(kPCMTypes)) {
        format = {.sampleRate = common.sampleRate,
            .formatID = common.compressionType == fourCC("GSM ") ? kFormatGSM : common.compressionType,
            .channelsPerFrame = uint32_t(common.numChannels),
            .bitsPerChannel = uint32_t(common.sampleSize)};
        // COMM does not state the packet size of a codec. If complete() fails, its status makes
        // ParseChunks() fail too.
        return audioformat::complete(format, cookie);
    }
    const bool isBigEndian = type->endianness == Endianness::AsTheCookieSays ? !saysLittleEndian(cookie)
                                                                             : type->endianness == Endianness::Big;
    // For example, 'twos' with a sample size of 16 becomes signed 16-bit big-endian, while 'sowt'
    // is always 16 bits without the big-endian flag.
    format = audioformat::linearPCM(common.sampleRate, uint32_t(common.numChannels),
        type->bits > 0 ? type->bits : uint32_t(common.sampleSize), type->flags | (isBigEndian ? kPCMIsBigEndian : 0U));
    return 0;
}

// ---- Writing

OSStatus AIFFAudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    const OSStatus status = XStreamChunkedFile::Create(path, format, flags, permissions);
    // The header can be written only once the base class has created the file.
    return status != 0 ? status : WriteHeader();
}

void AIFFAudioFile::writePascalString(ByteWriter& writer, std::string_view text)
{
    // The length has to fit into one byte, so longer text is shortened before its size is stored.
    text = firstCharacters(text, UINT8_MAX);
    writer.write<uint8_t>(uint8_t(text.size()));
    writer.writeText(text);
    // The length byte counts towards the padding, so it is text of even length that needs a zero:
    // 1 + 4 bytes are padded to 6, while 1 + 3 are even already.
    writer.writeZeros(1 - text.size() % 2);
}

// Takes the format as a parameter because SetDataFormat() calls this before m_dataFormat changes.
std::vector<uint8_t> AIFFAudioFile::makeCommonChunk(const AudioStreamBasicDescription& format)
{
    uint8_t rate[kRateSize];
    storeExactExtendedRate(rate, format.sampleRate);
    ByteWriter chunk;
    chunk.write<uint16_t>(uint16_t(format.channelsPerFrame));
    // The count follows from the bytes of sound and the given format: 4000 bytes are 1000 packets
    // of 4 bytes, but 500 of 8. Without a fixed packet size it is 0.
    chunk.write<uint32_t>(format.bytesPerPacket > 0 ? uint32_t(GetNumBytes() / format.bytesPerPacket) : 0);
    chunk.write<uint16_t>(uint16_t(sampleSizeOf(format)));
    chunk.writeBytes(rate);
    if (isAIFC()) {
        chunk.write<uint32_t>(compressionTypeOf(format));
        writePascalString(chunk, GetCompressionName(format));
    }
    return chunk.takeData();
}

OSStatus AIFFAudioFile::WriteHeader()
{
    std::vector<NewChunk> chunks;
    if (isAIFC()) {
        ByteWriter version;
        version.write<uint32_t>(kAIFCVersion1);
        chunks.push_back({fourCC("FVER"), version.takeData()});
    }
    chunks.push_back({kCommonChunk, makeCommonChunk(m_dataFormat)});
    return WriteEmptyFile(chunks);
}

OSStatus AIFFAudioFile::SetDataFormat(const AudioStreamBasicDescription& format)
{
    if (!IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    // The chunk is stored first, so that after a failure the base class keeps the format that it
    // had.
    const OSStatus status = SetChunk(kCommonChunk, makeCommonChunk(format));
    return status != 0 ? status : XStreamChunkedFile::SetDataFormat(format);
}

OSStatus AIFFAudioFile::UpdateSize()
{
    if (const OSStatus status = UpdateDataChunk())
        return status;
    const auto* common = FindChunk(kCommonChunk);
    // Without a fixed packet size the count cannot be derived from the bytes, so the one in COMM
    // is left alone.
    if (!common || m_dataFormat.bytesPerPacket == 0)
        return 0;
    uint8_t numSampleFrames[sizeof(uint32_t)];
    bytes::storeBig(numSampleFrames, uint32_t(GetNumBytes() / m_dataFormat.bytesPerPacket));
    // The count follows the 2 bytes of the channel number. Only its 4 bytes are overwritten, so
    // the chunk keeps its size and place.
    return DataSource()->WriteExactly(ContentOffset(*common) + int64_t(sizeof(Common::numChannels)), numSampleFrames);
}
