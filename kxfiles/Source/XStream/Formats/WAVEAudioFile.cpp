/*
 * Translates between a WAVE file's 'fmt ' chunk and a stream description, on top of the chunk
 * handling of XStreamChunkedFile. Opening goes through ParseChunks(), which scans the chunks,
 * decodes the format and derives the packet count. Creating writes the header from m_dataFormat
 * and then runs the same parser over it. The channel mask ties both directions together: a nonzero
 * mask makes MakeFormatChunk() write the extensible form, and reading that form sets the mask. The
 * cookie getters depend on m_hasMagicCookie, which is set while the format is read.
 */
#include "kxfiles/Source/XStream/Formats/WAVEAudioFile.h"

#include <bit>
#include <utility>

#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/audio/codecs/Speakers.h"
#include "platform/base/WaveChunks.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kFormatChunk = fourCC("fmt ");
constexpr uint32_t kDataChunk = fourCC("data");

// The atoms around the 'fmt ' chunk's content in a magic cookie.
constexpr uint32_t kAtomHeaderSize = 8;
constexpr uint32_t kFormatAtomSize = 12;

// Integer and float samples share one format ID, so a caller that must tell them apart has to keep
// the tag. 0 stands for an unknown codec.
uint32_t formatIDOf(uint16_t tag)
{
    switch (tag) {
    case wave::Integer:
    case wave::Float: return kLinearPCM;
    case wave::ALaw: return kFormatALaw;
    case wave::ULaw: return kFormatULaw;
    case wave::MSADPCM: return kFormatMSADPCM;
    case wave::IMAADPCM: return kFormatIMAADPCM;
    default: return 0;
    }
}

uint16_t tagOf(const AudioStreamBasicDescription& format)
{
    switch (format.formatID) {
    case kLinearPCM: return format.formatFlags & kPCMIsFloat ? wave::Float : wave::Integer;
    case kFormatALaw: return wave::ALaw;
    case kFormatULaw: return wave::ULaw;
    case kFormatMSADPCM: return wave::MSADPCM;
    case kFormatIMAADPCM: return wave::IMAADPCM;
    default: return 0;
    }
}

// Readers derive the number of bytes per sample from this, so it must not round down to fewer bytes.
uint16_t storedBitsOf(const AudioStreamBasicDescription& format)
{
    // A 20-bit sample in 3 bytes stays 20, as (20 + 7) / 8 is 3. A 24-bit sample in 4 bytes
    // becomes 32, since 24 would make readers expect 3 bytes.
    if (format.framesPerPacket != 1 || format.channelsPerFrame == 0)
        return uint16_t(format.bitsPerChannel);
    const uint32_t width = format.bytesPerPacket / format.channelsPerFrame;
    return uint16_t((format.bitsPerChannel + 7) / 8 == width ? format.bitsPerChannel : 8 * width);
}

// The content of the 'fmt ' chunk; empty for a format that has no tag or does not fit the fields.
std::vector<uint8_t> MakeFormatChunk(AudioStreamBasicDescription format, uint32_t channelMask)
{
    const uint16_t tag = tagOf(format);
    // The description was passed by value, so completing it does not change the caller's.
    audioformat::complete(format);
    // For 16-bit stereo at 44100 Hz this is 4 * 44100 / 1 = 176400. The maximum avoids a division
    // by zero when the packet length is 0.
    const double bytesPerSecond = format.bytesPerPacket * format.sampleRate / std::max(format.framesPerPacket, 1U);
    // Has to precede the casts below, which would cut off larger values: rates have 32-bit fields,
    // channels and packet size 16-bit ones. The comparison with 0 also refuses a rate that is not
    // a number.
    const bool fits = format.sampleRate >= 0 && std::max(format.sampleRate, bytesPerSecond) <= UINT32_MAX
        && std::max(format.channelsPerFrame, format.bytesPerPacket) <= UINT16_MAX;
    if (tag == 0 || !fits)
        return {};

    ByteWriter chunk(ByteOrder::Little);
    // The extensible form only announces itself here; the codec's own tag follows in the
    // extension, as the start of the GUID.
    chunk.write<uint16_t>(channelMask != 0 ? uint16_t(wave::Extensible) : tag);
    chunk.write<uint16_t>(uint16_t(format.channelsPerFrame));
    chunk.write<uint32_t>(uint32_t(format.sampleRate));
    chunk.write<uint32_t>(uint32_t(bytesPerSecond));
    chunk.write<uint16_t>(uint16_t(format.bytesPerPacket));
    chunk.write<uint16_t>(storedBitsOf(format));
    if (channelMask != 0) {
        chunk.write<uint16_t>(wave::Format::Extension::size);
        // The true sample size, which the field before the extension may have rounded up: 24 bits
        // in 4 bytes give 32 there and 24 here.
        chunk.write<uint16_t>(uint16_t(format.bitsPerChannel));
        chunk.write<uint32_t>(channelMask);
        chunk.write<uint16_t>(tag);
        chunk.writeBytes(wave::guidTail);
    } else if (tag == wave::ALaw || tag == wave::ULaw) {
        chunk.write<uint16_t>(sizeof(uint16_t));
        chunk.write<uint16_t>(1);  // frames in a block
    }
    return chunk.takeData();
}

}  // namespace

WAVEAudioFile::WAVEAudioFile()
    : XStreamChunkedFile(
        fourCC("WAVE"), {.container = fourCC("RIFF"), .data = kDataChunk}, kChunkHeaderSize, ByteOrder::Little)
{
}

// The flags are compared as a whole, so one additional flag is enough to refuse a format. 8-bit
// samples must be unsigned, larger integers signed. IMA ADPCM can be read, but is not accepted
// here, and so SetDataFormat() refuses it.
bool WAVEAudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    if (format.formatID != kLinearPCM)
        return format.formatID == kFormatALaw || format.formatID == kFormatULaw || format.formatID == kFormatMSADPCM;
    if (format.bitsPerChannel == 8)
        return format.formatFlags == kPCMIsPacked;
    return format.formatFlags == (kPCMIsSigned | kPCMIsPacked)
        || format.formatFlags == (kPCMIsSigned | kPCMIsAlignedHigh)
        || format.formatFlags == (kPCMIsFloat | kPCMIsPacked);
}

// ---- Reading

OSStatus WAVEAudioFile::ParseChunks()
{
    Container container;
    if (const OSStatus status = ReadContainer(container))
        return status;
    if (container.formType != m_fileType)
        return kXStreamUnspecified;
    if (container.fileSize <= kFirstChunkOffset)
        return kXStreamInvalidFile;

    // Ignores the container's size, as many writers get it wrong.
    OSStatus status = ScanChunks(container.fileSize, container.fileSize);
    AudioStreamBasicDescription format;
    // The format is still read when the scan ran into the end of the file, so that a truncated
    // file can open. An error from the chunk replaces the scan's status.
    if (const auto* chunk = FindChunk(kFormatChunk); chunk && (status == 0 || status == kFileEnd))
        if (const OSStatus formatStatus = readFormatChunk(*chunk, format))
            status = formatStatus;
    m_maxPacketSize = format.bytesPerPacket;
    UpdateDataFormat(format);
    // An incomplete packet at the end is not counted: 1002 bytes in packets of 4 give 250. An
    // unknown codec leaves the packet size at 0, hence the test before dividing.
    SetNumPackets(format.bytesPerPacket > 0 ? GetNumBytes() / format.bytesPerPacket : 0);
    // Reaching the end early is accepted as long as there is a data chunk.
    if (status == kFileEnd)
        return FindChunk(kDataChunk) ? 0 : kXStreamInvalidFile;
    return status;
}

// The format stays empty if the codec is unknown.
OSStatus WAVEAudioFile::readFormatChunk(const ChunkEntry& chunk, AudioStreamBasicDescription& format)
{
    std::array<uint8_t, wave::Format::extensibleSize> content;
    uint32_t size = 0;
    // Asks for the longest form, so a file may end before the buffer is full. That is no error
    // yet; the size check below decides whether enough was read.
    if (const OSStatus status = DataSource()->ReadBytes({}, ContentOffset(chunk), content, size);
        status != 0 && status != kFileEnd)
        return status;

    const wave::Format stored(std::span(content).first(size));
    auto tag = stored.tag;
    auto rate = stored.sampleRate;
    // Looks at the stored tag before it is replaced from the extension, so an extensible chunk
    // never yields a cookie.
    m_hasMagicCookie = tag == wave::MSADPCM || (tag == wave::IMAADPCM && ContentSize(chunk) > 14);
    if (tag == wave::Extensible) {
        m_channelMask = stored.extension.channelMask;
        tag = stored.extension.hasKnownGUID ? stored.extension.tag : 0;
    }
    // Tests the stored tag, because the local one may already be the one from the extension.
    if (size < (stored.tag == wave::Extensible ? wave::Format::extensibleSize : wave::Format::size))
        return kFileEnd;
    if (formatIDOf(tag) == 0)
        return 0;
    // For example, 0xFFFFAC44 becomes 0xAC44, which is 44100.
    if (rate >> 16 == 0xFFFF)  // some writers extend the sign of a 16-bit rate
        rate &= 0xFFFF;

    format = {
        .sampleRate = double(rate),
        .formatID = formatIDOf(tag),
        .channelsPerFrame = stored.channels,
        .bitsPerChannel = stored.bitsPerSample};
    FillStreamDescriptionForCompressionType(format, tag == wave::Float);
    // Works only once m_hasMagicCookie is set above. For a format without a cookie the call fails,
    // and the description stays as it is.
    if (std::vector<uint8_t> cookie; GetMagicCookieData(cookie) == 0)
        audioformat::complete(format, cookie);
    return 0;
}

OSStatus WAVEAudioFile::GetMagicCookieDataInfo(XStreamPropertyInfo& info)
{
    if (!m_hasMagicCookie)
        return kXStreamUnsupportedProperty;
    // Must agree with what GetMagicCookieData() builds: 12 bytes for the format atom, a header of
    // 8 before the chunk's content and 8 for the final atom. A content of 50 bytes gives 78.
    info = {kFormatAtomSize + 2 * kAtomHeaderSize + InfoOfChunk(kFormatChunk).size, false};
    return 0;
}

OSStatus WAVEAudioFile::GetMagicCookieData(std::vector<uint8_t>& cookie)
{
    if (!m_hasMagicCookie)
        return kXStreamWrongSize;
    std::vector<uint8_t> content;
    if (const OSStatus status = ReadChunk(kFormatChunk, 0, content))
        return status;
    // The tag, which is the first field of the content, goes into the low 16 bits: tag 2 gives
    // 'ms' followed by the bytes 0 and 2.
    const uint32_t type = fourCC("ms\0\0") | ByteReader(content, ByteOrder::Little).read<uint16_t>();
    ByteWriter atoms;
    for (const uint32_t word :
        {kFormatAtomSize, fourCC("frma"), type, kAtomHeaderSize + uint32_t(content.size()), type})
        atoms.write<uint32_t>(word);
    // The chunk's content is copied as stored, so its fields stay little-endian.
    atoms.writeBytes(content);
    atoms.write<uint32_t>(kAtomHeaderSize);  // an empty atom of type 0 ends the list
    atoms.write<uint32_t>(0);
    cookie = atoms.takeData();
    return 0;
}

OSStatus WAVEAudioFile::GetChannelLayoutInfo(XStreamPropertyInfo& info)
{
    info = {m_channelMask != 0 ? uint32_t(sizeof(AudioChannelLayout)) : 0, true};
    return m_channelMask != 0 ? 0 : kXStreamNoChunk;
}

OSStatus WAVEAudioFile::GetChannelLayout(std::vector<uint8_t>& layout)
{
    if (m_channelMask == 0)
        return kXStreamNoChunk;
    const AudioChannelLayout record {.tag = kLayoutUsesBitmap, .bitmap = m_channelMask};
    layout.assign(xstream::bytesOf(record).begin(), xstream::bytesOf(record).end());
    return 0;
}

// ---- Writing

OSStatus WAVEAudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    const OSStatus status = XStreamChunkedFile::Create(path, format, flags, permissions);
    return status != 0 ? status : InitializeDataSource();
}

// Parsing what was just written gives a new file the same state as an opened one.
OSStatus WAVEAudioFile::InitializeDataSource()
{
    const OSStatus status = WriteHeader();
    return status != 0 ? status : ParseChunks();
}

OSStatus WAVEAudioFile::WriteHeader()
{
    // Empty content means that the format cannot be expressed, and then nothing is written.
    const NewChunk chunks[] = {{kFormatChunk, MakeFormatChunk(m_dataFormat, m_channelMask)}};
    return chunks[0].content.empty() ? kXStreamUnsupportedFormat : WriteEmptyFile(chunks);
}

OSStatus WAVEAudioFile::SetDataFormat(const AudioStreamBasicDescription& format)
{
    // Built and checked first, so that an unsupported format leaves the file untouched.
    const auto content = MakeFormatChunk(format, m_channelMask);
    if (content.empty() || !IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    if (!FindChunk(kFormatChunk))
        return kXStreamInvalidFile;
    if (const OSStatus status = SetChunk(kFormatChunk, content))
        return status;
    if (const OSStatus status = XStreamChunkedFile::SetDataFormat(format))
        return status;
    // With a mask the chunk grows, for PCM from 16 to 40 bytes, and may no longer fit in its old
    // place.
    return m_channelMask != 0 && !m_optimized ? Optimize() : 0;
}

OSStatus WAVEAudioFile::SetChannelLayout(const CAChannelLayout& layout)
{
    const auto& record = layout.Layout();
    const auto bitmap = record.tag == kLayoutUsesBitmap ? record.bitmap : audioformat::bitmapForLayoutTag(record.tag);
    if (!bitmap)
        return kXStreamUnsupportedFormat;
    // Each bit names one speaker, so a mask of 0x3 fits only a stereo file.
    if (uint32_t(std::popcount(*bitmap)) != m_dataFormat.channelsPerFrame)
        return kFileBadParameter;
    // MakeFormatChunk() gets the mask from the member, so it has to change before the format is
    // written again. The old mask returns if that fails.
    const uint32_t oldMask = std::exchange(m_channelMask, *bitmap);
    const OSStatus status = SetDataFormat(m_dataFormat);
    if (status != 0)
        m_channelMask = oldMask;
    return status;
}
