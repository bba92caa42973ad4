/*
 * Turns a 28-byte header of 32-bit fields into the base class's format, byte count and packet
 * count, and writes such a header for new files. A new header starts with a size of 0; UpdateSize
 * fills it in later, and SetDataFormat overwrites just the fields that describe the format. Both
 * directions share kEncodings, where an entry's position gives the number stored in the file, so
 * its order must not change.
 */
#include "kxfiles/Source/XStream/Formats/NeXTAudioFile.h"

#include <array>

#include "platform/audio/codecs/AudioFormats.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kHeaderSize = 28;
// Offsets of the fields that are rewritten in place after the header exists.
constexpr int64_t kDataSizeOffset = 8, kEncodingOffset = 12;

struct Encoding {
    uint32_t formatID = 0;
    uint32_t bits = 0;
    uint32_t flags = 0;
};
// By the number in the header, from 1 on.
constexpr Encoding kEncodings[] = {{kFormatULaw, 8}, {kLinearPCM, 8, kPCMIsSigned}, {kLinearPCM, 16, kPCMIsSigned},
    {kLinearPCM, 24, kPCMIsSigned}, {kLinearPCM, 32, kPCMIsSigned}, {kLinearPCM, 32, kPCMIsFloat},
    {kLinearPCM, 64, kPCMIsFloat}};

// Returns 0 if the file format does not support it.
uint32_t encodingOf(const AudioStreamBasicDescription& format)
{
    // Decided before the search, so the bit depth and flags of a u-law description do not matter.
    if (format.formatID == kFormatULaw)
        return 1;
    const auto found = std::ranges::find_if(kEncodings, [&](const Encoding& encoding) {
        return encoding.formatID == format.formatID && encoding.bits == format.bitsPerChannel
            && encoding.flags == (format.formatFlags & (kPCMIsFloat | kPCMIsSigned));
    });
    // Byte order means nothing for samples of one byte; wider ones must be big-endian. Signed
    // 24-bit big-endian is found at index 3 and gives 4, while the same format in little-endian
    // gives 0.
    const bool isInOrder = format.bitsPerChannel <= 8 || format.formatFlags & kPCMIsBigEndian;
    return found != std::end(kEncodings) && isInOrder ? uint32_t(found - std::begin(kEncodings)) + 1 : 0;
}

}  // namespace

bool NeXTAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    return encodingOf(format) != 0;
}

OSStatus NeXTAudioFile::OpenFromDataSource(uint32_t, uint32_t permissions)
{
    std::array<uint8_t, kHeaderSize> header {};
    // Without read permission the header is not looked at, and the format and counts stay as they
    // are.
    if (!(permissions & kXStreamRead))
        return 0;
    // A file shorter than the header is reported as invalid, not as a read error.
    if (const OSStatus status = DataSource()->ReadExactly(0, header))
        return status == kFileEnd ? OSStatus(kXStreamInvalidFile) : status;
    ByteReader reader(header);
    if (reader.read<uint32_t>() != fourCC(".snd"))
        return kXStreamInvalidFile;
    m_dataOffset = reader.read<uint32_t>();
    const auto size = reader.read<uint32_t>(), encoding = reader.read<uint32_t>();
    auto rate = reader.read<uint32_t>();
    const auto channels = reader.read<uint32_t>();
    // 44100 is 0xAC44; sign-extended to 32 bits it is stored as 0xFFFFAC44, and the mask restores
    // it.
    if (rate >> 16 == 0xFFFF)
        rate &= 0xFFFF;  // some writers store 44100 as a negative 16-bit number
    // Encoding 0 must be refused here because the table is indexed with encoding - 1.
    if (encoding == 0 || encoding > std::size(kEncodings) || channels == 0 || channels > UINT16_MAX)
        return kXStreamUnsupportedFormat;

    const auto& kind = kEncodings[encoding - 1];
    // Also used for u-law, to get the sizes of 8-bit samples; the format ID is then replaced.
    auto format = audioformat::linearPCM(rate, channels, kind.bits, kind.flags | kPCMIsBigEndian);
    format.formatID = kind.formatID;
    UpdateDataFormat(format);
    SetNumBytes(size);
    SetNumPackets(size / format.bytesPerPacket);
    m_maxPacketSize = format.bytesPerPacket;
    return 0;
}

// ---- Writing

OSStatus NeXTAudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    if (!IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    // The header is built from m_dataFormat and written to the data source, so the base class has
    // to go first.
    const OSStatus status = XStreamFile::Create(path, format, flags, permissions);
    return status != 0 ? status : InitializeDataSource();
}

OSStatus NeXTAudioFile::InitializeDataSource()
{
    const uint32_t encoding = encodingOf(m_dataFormat);
    if (encoding == 0)
        return kXStreamUnsupportedFormat;
    ByteWriter header;
    // Seven fields of 4 bytes make up kHeaderSize. The first 0 is the size.
    for (const uint32_t field : {fourCC(".snd"), kHeaderSize, 0U, encoding, uint32_t(m_dataFormat.sampleRate),
             m_dataFormat.channelsPerFrame, 0U})
        header.write<uint32_t>(field);
    m_dataOffset = kHeaderSize;
    m_maxPacketSize = m_dataFormat.bytesPerFrame;
    return DataSource()->WriteExactly(0, header.data());
}

OSStatus NeXTAudioFile::SetDataFormat(const AudioStreamBasicDescription& format)
{
    if (const OSStatus status = XStreamFile::SetDataFormat(format))
        return status;
    ByteWriter fields;
    // Encoding, rate and channels are adjacent, so one write at offset 12 replaces them and leaves
    // the data offset and size alone.
    for (const uint32_t field : {encodingOf(format), uint32_t(format.sampleRate), format.channelsPerFrame})
        fields.write<uint32_t>(field);
    return DataSource()->WriteExactly(kEncodingOffset, fields.data());
}

OSStatus NeXTAudioFile::UpdateSize()
{
    ByteWriter size;
    size.write<uint32_t>(uint32_t(GetNumBytes()));
    if (const OSStatus status = DataSource()->WriteExactly(kDataSizeOffset, size.data()))
        return status;
    // Cuts off whatever lies beyond the last sample.
    return DataSource()->SetSize(m_dataOffset + GetNumBytes());
}

OSStatus NeXTAudioFile::ValidateDataSize(int64_t dataEnd) const
{
    // The header's size field has 32 bits, so a data end above 4294967295 cannot be accepted.
    return dataEnd <= int64_t(UINT32_MAX) ? 0 : OSStatus(kXStreamTooLarge);
}
