/*
 * Builds the headers of AIFF, AIFC, WAVE and CAF files, and tells how the samples of such files
 * are stored. The parameters are first brought into one normal form, from which a builder for the
 * container writes the chunks in file order; the result is then copied out, or only measured if
 * there is no buffer. Chunk sizes are constants that must agree with the bytes written after them.
 * Padding keeps the samples at a fixed offset in AIFF, AIFC and CAF, so a change to one chunk has
 * to be balanced in the padding.
 */
#include "kxfiles/Source/AudioFileHeader.h"

#include "frameworks/KxCore/core/ChannelLayout.h"
#include "platform/base/Bytes.h"
#include "platform/base/ExtendedRate.h"
#include "platform/base/WaveChunks.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr uint32_t kAIFF = bytes::fourCC("AIFF"), kWAVE = bytes::fourCC("WAVE"), kCAF = bytes::fourCC("caff");
constexpr int32_t kFloatBits = 32;
// Both kinds of AIFF header end here: 12 bytes for FORM, then 418 for COMT and 26 for COMM, or 444
// for the larger COMM of AIFC, then 40 for CHAN and 16 for SSND.
constexpr size_t kAIFFSize = 512;

struct Format {
    int32_t frames;
    int32_t sampleRate;
    int32_t channels;
    int32_t bits;
    TAudioBusFormat busFormat;

    bool isFloat() const { return bits == kFloatBits; }
    // Samples take whole bytes, so 20 bits in stereo need 2 * 3 = 6 bytes.
    int32_t frameBytes() const { return channels * ((bits + 7) / 8); }
    int64_t dataBytes() const { return int64_t(std::max(frames, 0)) * frameBytes(); }
};

Format makeFormat(int32_t frames, int32_t sampleRate, int32_t channels, int32_t bits, TAudioBusFormat busFormat)
{
    const bool isNone = channelCount(busFormat) == 0;
    // A width of -32 is folded into 32 here, so that isFloat() has to know one value only.
    return { frames, sampleRate, channels, bits == -kFloatBits ? kFloatBits : bits,
             isNone ? defaultBusFormat(channels) : busFormat };
}

// A size that does not fit into 32 bits is written as the maximum; readers then read to the end of the file.
uint32_t size32(int64_t size) { return uint32_t(std::min<int64_t>(size, UINT32_MAX)); }

void writeLayout(ByteWriter& header, TAudioBusFormat busFormat)
{
    AudioChannelLayout layout;
    BuildAudioChannelLayoutForFormat(&layout, busFormat);
    header.write<uint32_t>(layout.tag);
    header.write<uint32_t>(layout.bitmap);
    header.write<uint32_t>(layout.numDescriptions);
    // These 20 bytes follow three 32-bit fields and bring the layout to the 32 bytes that the CHAN
    // and chan chunks declare.
    header.writeZeros(sizeof(AudioChannelDescription));
}

// Writes 2 + 4 + 2 + 10 = 18 bytes, which are the whole COMM chunk of AIFF and the start of that
// of AIFC.
void writeCommonFields(ByteWriter& header, const Format& format)
{
    uint8_t rate[10];
    storeExtendedRate(rate, format.sampleRate);
    header.write<int16_t>(int16_t(format.channels));
    header.write<int32_t>(format.frames);
    header.write<int16_t>(int16_t(format.bits));
    header.writeBytes(rate);
}

void beginAIFF(ByteWriter& header, const Format& format, std::string_view formType)
{
    header.writeText("FORM");
    // The size of a chunk leaves out its own 8-byte head: 4000 bytes of samples give 4504.
    header.write<uint32_t>(size32(format.dataBytes() + int64_t(kAIFFSize) - 8));
    header.writeText(formType);
}

void endAIFF(ByteWriter& header, const Format& format)
{
    header.writeText("CHAN");
    header.write<uint32_t>(32);
    writeLayout(header, format.busFormat);
    header.writeText("SSND");
    header.write<uint32_t>(size32(format.dataBytes() + 8));
    header.writeZeros(8);  // offset, block size
}

ByteWriter aiffHeader(const Format& format)
{
    constexpr std::string_view kComment = " Creator: Pelion";
    constexpr size_t kCommentsSize = 410;
    ByteWriter header;
    beginAIFF(header, format, "AIFF");
    header.writeText("COMT");
    header.write<uint32_t>(kCommentsSize);
    const auto end = header.size() + kCommentsSize;
    header.write<uint16_t>(1);  // comment, without a date or a marker
    header.writeZeros(6);
    header.write<uint16_t>(uint16_t(kComment.size()));
    header.writeText(kComment);
    // The text ends 26 bytes into the chunk; 384 zeros fill the rest, so that the samples start at
    // byte 512.
    header.writeZeros(end - header.size());
    header.writeText("COMM");
    header.write<uint32_t>(18);
    writeCommonFields(header, format);
    endAIFF(header, format);
    return header;
}

ByteWriter aifcHeader(const Format& format)
{
    const std::string_view compression = format.isFloat() ? "fl32" : "NONE";
    const std::string_view name = format.isFloat() ? "32-bit Floating Point" : "not compressed";
    constexpr size_t kCommonSize = 436;
    ByteWriter header;
    beginAIFF(header, format, "AIFC");
    header.writeText("COMM");
    header.write<uint32_t>(kCommonSize);
    const auto end = header.size() + kCommonSize;
    writeCommonFields(header, format);
    header.writeText(compression);
    header.write<uint8_t>(uint8_t(name.size()));
    header.writeText(name);
    // The zeros belong to COMM and absorb the different lengths of the names: whole numbers use 37
    // of the 436 bytes, floats 44.
    header.writeZeros(end - header.size());
    endAIFF(header, format);
    return header;
}

ByteWriter waveHeader(const Format& format)
{
    // Relies on the order of the bus formats: those after kBusStereo get the extensible form,
    // which has a field for the speaker bitmap.
    const bool isExtensible = format.busFormat > kBusStereo;
    const uint16_t tag = format.isFloat() ? wave::Float : wave::Integer;
    // RIFF and WAVE take 12 bytes, fmt 8 + 16 or 8 + 40, and the head of data 8.
    const int64_t headerSize = isExtensible ? 68 : 44;
    ByteWriter header(ByteOrder::Little);
    header.writeText("RIFF");
    header.write<uint32_t>(size32(format.dataBytes() + headerSize - 8));
    header.writeText("WAVEfmt ");
    header.write<uint32_t>(isExtensible ? 40 : 16);
    header.write<uint16_t>(isExtensible ? uint16_t(wave::Extensible) : tag);
    header.write<uint16_t>(uint16_t(format.channels));
    header.write<int32_t>(format.sampleRate);
    header.write<uint32_t>(uint32_t(format.sampleRate) * uint32_t(format.frameBytes()));
    header.write<uint16_t>(uint16_t(format.frameBytes()));
    header.write<uint16_t>(uint16_t(format.bits));
    if (isExtensible) {
        header.write<uint16_t>(wave::Format::Extension::size);
        header.write<uint16_t>(uint16_t(format.bits));
        header.write<uint32_t>(channelBitmap(format.busFormat));
        // The real tag moves here, as the first two bytes of the GUID that guidTail completes.
        header.write<uint16_t>(tag);
        header.writeBytes(wave::guidTail);
    }
    header.writeText("data");
    header.write<uint32_t>(size32(format.dataBytes()));
    return header;
}

ByteWriter cafHeader(const Format& format)
{
    constexpr size_t kDataChunkHead = 16;  // with the edit count
    ByteWriter header;
    header.writeText("caff");
    header.write<uint16_t>(1);  // version
    header.write<uint16_t>(0);
    header.writeText("desc");
    header.write<int64_t>(32);
    header.write<double>(format.sampleRate);
    header.writeText("lpcm");
    // Flag 1 means float; leaving out flag 2 declares the samples as big-endian.
    header.write<uint32_t>(format.isFloat() ? 1 : 0);
    header.write<int32_t>(format.frameBytes());
    header.write<uint32_t>(1);  // frame in a packet
    header.write<int32_t>(format.channels);
    header.write<int32_t>(format.bits);
    header.writeText("chan");
    header.write<int64_t>(32);
    writeLayout(header, format.busFormat);
    header.writeText("free");
    // With 100 bytes written so far and 8 for this chunk's size, 4096 - 16 - 108 = 3972 bytes
    // remain, which puts the first sample at 4096.
    const auto free = kMaxAudioFileHeaderSize - kDataChunkHead - (header.size() + 8);
    header.write<int64_t>(int64_t(free));
    header.writeZeros(free);
    header.writeText("data");
    // The edit count is part of the chunk, hence the 4. The field has 64 bits, so the size needs
    // no limit.
    header.write<int64_t>(format.dataBytes() + 4);
    header.write<uint32_t>(0);  // edit count
    return header;
}

int32_t copyTo(void* buffer, const ByteWriter& header)
{
    if (buffer)
        std::memcpy(buffer, header.data().data(), header.size());
    return int32_t(header.size());
}

bool isWAVE(uint32_t fileType) { return fileType == kWAVE || fileType == bytes::fourCC(".WAV"); }

}  // namespace

int32_t BuildAudioFileHeader(void* buffer, uint32_t fileType, int32_t frames, int32_t sampleRate, int32_t channels,
                             int32_t bits, TAudioBusFormat busFormat)
{
    const auto format = makeFormat(frames, sampleRate, channels, bits, busFormat);
    switch (fileType) {
    case kAIFF: return copyTo(buffer, format.isFloat() ? aifcHeader(format) : aiffHeader(format));
    case kWAVE: return copyTo(buffer, waveHeader(format));
    case kCAF: return copyTo(buffer, cafHeader(format));
    default:
        if (buffer)
            std::memset(buffer, 0, kMaxAudioFileHeaderSize);
        return 0;
    }
}

int32_t BuildAIFCFileHeader(void* buffer, int32_t frames, int32_t sampleRate, int32_t channels, int32_t bits,
                            TAudioBusFormat busFormat)
{
    return copyTo(buffer, aifcHeader(makeFormat(frames, sampleRate, channels, bits, busFormat)));
}

void BuildAudioChannelLayoutForFormat(AudioChannelLayout* layout, TAudioBusFormat busFormat)
{
    if (!layout)
        return;
    *layout = {};
    if (busFormat >= 0 && busFormat < kNumBusFormats) {
        layout->tag = channelLayoutTag(busFormat);
        layout->bitmap = channelBitmap(busFormat);
    }
}

int64_t MaxNumberOfFramesInAudioFile(uint32_t fileType, int32_t bits, TAudioBusFormat busFormat)
{
    const int64_t frameBytes = int64_t(bits / 8) * channelCount(busFormat);
    if (frameBytes <= 0)
        return 0;
    switch (fileType) {
    // Both limits stay 16 MB below 2 GB and 4 GB, which leaves room for the header within the
    // 32-bit sizes. At 16 bits in stereo this gives 532676608 frames, and 1065353216 for WAVE.
    case kAIFF: return 0x7F000000 / frameBytes;
    case kWAVE: return 0xFE000000 / frameBytes;
    default: return INT32_MAX;
    }
}

bool AudioFileDataNeedsSwap(uint32_t fileType, int32_t bits, uint32_t dataFormat)
{
    if (dataFormat == bytes::fourCC("COMP"))
        return false;
    // For WAVE the answer is true even at 8 bits, where it stands for unsigned samples and not for
    // a byte order. In other files 8-bit samples count as signed and have no order to swap.
    if (isWAVE(fileType) || bits == 8)
        return isWAVE(fileType);
    if (fileType == kAIFF)
        return dataFormat == bytes::fourCC("sowt");
    // These are lpcm and fl32 spelled backwards, as sowt is twos spelled backwards, and mark
    // little-endian samples.
    return fileType == kCAF && (dataFormat == bytes::fourCC("mcpl") || dataFormat == bytes::fourCC("23lf"));
}

bool AudioFileDataIsFloat(uint32_t fileType, int32_t bits, uint32_t dataFormat)
{
    if (bits != kFloatBits)
        return false;
    switch (fileType) {
    case kAIFF: return dataFormat == bytes::fourCC("fl32");
    case kWAVE: return dataFormat == 3;
    case kCAF: return dataFormat == bytes::fourCC("fl32") || dataFormat == bytes::fourCC("23lf");
    default: return false;
    }
}
