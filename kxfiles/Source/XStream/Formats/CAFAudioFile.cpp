/*
 * Opens, creates and updates CAF files: their header, the description of the sound, the edit count
 * and the properties about packets and frames. ParseFile() finds the chunks first, then reads the
 * edit count and the description, and turns to the packet table last, because that depends on the
 * format. Create() and InitializeDataSource() both lead to WriteNewFileHeader(). UpdateSize()
 * later brings the data chunk, the edit count and the packet table up to date, in this order.
 */
#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kDescriptionChunk = fourCC("desc");
constexpr uint32_t kDataChunk = fourCC("data");
constexpr uint16_t kFileVersion = 1;
// A rate of 8 bytes and six fields of 4. parseDescription() and makeDescription() must keep the
// same order of fields.
constexpr int64_t kDescriptionSize = 32;

// The flags of linear PCM in the file.
enum CAFFlags : uint32_t { kCAFIsFloat = 1, kCAFIsLittleEndian = 2 };

AudioStreamBasicDescription parseDescription(std::span<const uint8_t> content)
{
    ByteReader reader(content);
    AudioStreamBasicDescription format;
    format.sampleRate = reader.read<double>();
    for (auto* field : {&format.formatID, &format.formatFlags, &format.bytesPerPacket, &format.framesPerPacket,
             &format.channelsPerFrame, &format.bitsPerChannel})
        *field = reader.read<uint32_t>();
    if (format.formatID == kLinearPCM) {
        // The file marks little-endian samples, the flags in memory big-endian ones, so the bit is
        // inverted. Samples that are not floats are signed. Whether they are packed follows from
        // the size: 24 bits are whole bytes, while 20 leave 4 over and count as aligned high.
        format.formatFlags = (format.formatFlags & kCAFIsLittleEndian ? 0U : kPCMIsBigEndian)
            | (format.formatFlags & kCAFIsFloat ? kPCMIsFloat : kPCMIsSigned)
            | (format.bitsPerChannel % 8 == 0 ? kPCMIsPacked : kPCMIsAlignedHigh);
        // The file has no field for the size of a frame. In linear PCM a packet is one frame, so
        // both sizes are equal.
        format.bytesPerFrame = format.bytesPerPacket;
    }
    return format;
}

std::vector<uint8_t> makeDescription(const AudioStreamBasicDescription& format)
{
    uint32_t flags = format.formatFlags;
    // Only these two properties of linear PCM are stored. The flags of other codecs go into the
    // file unchanged.
    if (format.formatID == kLinearPCM)
        flags = (flags & kPCMIsBigEndian ? 0U : kCAFIsLittleEndian) | (flags & kPCMIsFloat ? kCAFIsFloat : 0U);
    ByteWriter content;
    content.write<double>(format.sampleRate);
    for (const uint32_t field : {format.formatID, flags, format.bytesPerPacket, format.framesPerPacket,
             format.channelsPerFrame, format.bitsPerChannel})
        content.write<uint32_t>(field);
    return content.takeData();
}

}  // namespace

// The content of the data chunk starts with the edit count, so the sound begins 12 + 4 = 16 bytes
// after the start of the chunk. Chunks are not padded, unlike those of AIFF.
CAFAudioFile::CAFAudioFile()
    : XStreamChunkContainer(fourCC("caff"),
        {.order = ByteOrder::Big,
            .firstChunkOffset = kFileHeaderSize,
            .headerSize = kChunkHeaderSize,
            .padsToEven = false,
            .fillerID = fourCC("free"),
            .dataChunkID = kDataChunk,
            .dataChunkHeaderSize = kChunkHeaderSize + int64_t(sizeof m_editCount),
            .cookieChunkID = fourCC("kuki"),
            .channelLayoutChunkID = fourCC("chan")})
{
}

bool CAFAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    return format.formatID != kLinearPCM || format.formatFlags & (kPCMIsFloat | kPCMIsSigned);
}

// ---- Reading

OSStatus CAFAudioFile::OpenFromDataSource(uint32_t, uint32_t permissions)
{
    // A file opened only for writing is not parsed, and opening it succeeds.
    return permissions & kXStreamRead ? ParseFile() : 0;
}

OSStatus CAFAudioFile::ParseFile()
{
    // The parts read below are required, so a file that ends inside one is invalid.
    const auto unlessCut = [](OSStatus status) { return status == kFileEnd ? kXStreamInvalidFile : status; };
    int64_t fileSize = 0;
    if (const OSStatus status = DataSource()->GetSize(fileSize))
        return status;
    std::vector<uint8_t> block;
    if (const OSStatus status = DataSource()->ReadBlock(0, kFileHeaderSize, block))
        return unlessCut(status);
    if (ByteReader header(block); header.read<uint32_t>() != m_fileType || header.read<uint16_t>() != kFileVersion)
        return kXStreamInvalidFile;

    // A file that stops early is accepted here. The test for the description and the data chunk
    // then decides whether enough of it is left.
    if (const OSStatus status = ScanChunks(fileSize, fileSize); status != 0 && status != kFileEnd)
        return status;
    const auto* description = FindChunk(kDescriptionChunk);
    const auto* data = FindChunk(kDataChunk);
    if (!description || !data)
        return kXStreamInvalidFile;
    if (const OSStatus status = DataSource()->ReadBlock(ContentOffset(*data), sizeof m_editCount, block))
        return unlessCut(status);
    m_editCount = bytes::loadBig<uint32_t>(block.data());
    if (const OSStatus status = DataSource()->ReadBlock(ContentOffset(*description), kDescriptionSize, block))
        return unlessCut(status);
    // This must come before hasVariablePackets(), which looks at m_dataFormat.
    UpdateDataFormat(parseDescription(block));

    // If the size or duration of packets varies, only the table tells where they start or how long
    // they last.
    if (hasVariablePackets() && !FindChunk(kPacketTableChunk))
        return kXStreamInvalidFile;
    m_maxPacketSize = m_dataFormat.bytesPerPacket;
    // Packets of fixed size are counted from the sound, so 4000 bytes in packets of 4 give 1000.
    // Otherwise the count stays 0 until the packet table is parsed.
    SetNumPackets(m_maxPacketSize > 0 ? GetNumBytes() / m_maxPacketSize : 0);
    ParsePacketTable();  // of a damaged table, the packets before the damage count
    return 0;
}

// ---- Writing

OSStatus CAFAudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    const OSStatus status = XStreamChunkContainer::Create(path, format, flags, permissions);
    return status != 0 ? status : InitializeDataSource();
}

// The size of the file is ignored, since this header has no field for it. The 4 + 2 + 2 bytes must
// add up to kFileHeaderSize, where the first chunk starts.
std::vector<uint8_t> CAFAudioFile::FileHeader(int64_t) const
{
    ByteWriter header;
    header.write<uint32_t>(m_fileType);
    header.write<uint16_t>(kFileVersion);
    header.write<uint16_t>(0);  // flags
    return header.takeData();
}

OSStatus CAFAudioFile::WriteNewFileHeader()
{
    const NewChunk chunks[] = {{kDescriptionChunk, makeDescription(m_dataFormat)}};
    m_sizeDirty = hasVariablePackets();  // without a packet table, even an empty one, the file cannot be opened
    return WriteEmptyFile(chunks);
}

OSStatus CAFAudioFile::SetDataFormat(const AudioStreamBasicDescription& format)
{
    const auto* description = FindChunk(kDescriptionChunk);
    if (!IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    if (!description)
        return kXStreamInvalidFile;
    // The description is overwritten in place. That works because its size is the same for every
    // format, so no chunk has to move. The base class takes over the format only after this
    // succeeded.
    const OSStatus status = DataSource()->WriteExactly(ContentOffset(*description), makeDescription(format));
    return status != 0 ? status : XStreamChunkContainer::SetDataFormat(format);
}

OSStatus CAFAudioFile::UpdateSize()
{
    if (const OSStatus status = UpdateDataChunk())
        return status;
    uint8_t editCount[sizeof m_editCount];
    // m_editCount keeps the value from the file, so the count rises by one per opened file, not
    // per update: after reading 7, each call stores 8.
    bytes::storeBig(editCount, m_editCount + 1);
    // The edit count lies directly before the sound, hence the negative offset. It is written only
    // if m_edited is set.
    if (const OSStatus status =
            m_edited ? DataSource()->WriteExactly(m_dataOffset - std::ssize(editCount), editCount) : 0)
        return status;
    return WritePacketTable();
}

// ---- Properties

OSStatus CAFAudioFile::GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info)
{
    switch (id) {
    case kXStreamPacketTableInfo: info = {sizeof(XStreamPacketTableInfo), true}; return 0;
    case kXStreamFrameCount: info = {sizeof(int64_t), true}; return 0;
    default: return XStreamChunkContainer::GetPropertyInfo(id, info);
    }
}

OSStatus CAFAudioFile::GetProperty(uint32_t id, XStreamPropertyCell cell)
{
    switch (id) {
    case kXStreamPacketTableInfo:
        // The number of valid frames is computed at each request, while the priming and remainder
        // frames are returned as stored.
        return cell.putBytes(
            xstream::bytesOf(XStreamPacketTableInfo {validFrameCount(), m_primingFrames, m_remainderFrames}));
    case kXStreamFrameCount: return cell.putBytes(xstream::bytesOf(validFrameCount()));
    default: return XStreamChunkContainer::GetProperty(id, cell);
    }
}

OSStatus CAFAudioFile::SetProperty(uint32_t id, std::span<const uint8_t> data)
{
    if (id != kXStreamPacketTableInfo)
        return XStreamChunkContainer::SetProperty(id, data);
    // Bytes beyond the structure are ignored. Shorter data is passed on as it is, so withValue()
    // has to deal with it.
    return xstream::withValue<XStreamPacketTableInfo>(data.first(std::min(data.size(), sizeof(XStreamPacketTableInfo))),
        [this](auto& info) { return setPacketTableInfo(info); });
}
