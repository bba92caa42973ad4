/*
 * Answers questions about formats mainly from the codec table behind codecs::codecFor().
 * complete() first takes the fixed sizes from the table and then lets the magic cookie refine
 * them, each codec in its own way. For AAC the cookie is parsed by describeESDescriptor(), whose
 * result replaces the whole description. Linear PCM is handled apart from the table throughout.
 */
#include "platform/audio/codecs/AudioFormats.h"

#include <algorithm>

#include "platform/audio/codecs/AudioSpecificConfig.h"
#include "platform/audio/codecs/stages/Codecs.h"
#include "platform/audio/codecs/stages/ESDescriptor.h"

namespace audioformat {

namespace {

constexpr uint32_t kAACLowComplexity = 2;

template <Number T>
T fieldOf(std::span<const uint8_t> cookie, size_t offset, ByteOrder order = ByteOrder::Big)
{
    ByteReader reader(cookie, order);
    reader.skip(offset);
    return reader.read<T>();
}

// The cookie of the ADPCM formats has the 'fmt ' chunk of a WAVE file from byte 20 on. A block starts with a header for
// each channel, which holds its first frames; each further sample takes four bits.
void completeADPCM(AudioStreamBasicDescription& format, std::span<const uint8_t> cookie)
{
    // The block size lies 12 bytes into the format data, which starts at byte 20.
    constexpr size_t kBlockAlignOffset = 32;
    const bool isIMA = format.formatID == kFormatIMAADPCM;
    const uint32_t headerSize = isIMA ? 4 : 7, framesInHeader = isIMA ? 1 : 2;
    if (!cookie.empty())
        format.bytesPerPacket = fieldOf<uint16_t>(cookie, kBlockAlignOffset, ByteOrder::Little);
    // Avoids a division by zero if the channel count is not known yet.
    const uint32_t channels = std::max(format.channelsPerFrame, 1U);
    // Each remaining byte holds two samples. A stereo IMA block of 2048 bytes has 2040 after its
    // headers, hence 2040 * 2 / 2 + 1 = 2041 frames. For a block shorter than its headers the
    // unsigned subtraction would wrap, so the frame count is left alone.
    if (format.bytesPerPacket / channels >= headerSize)
        format.framesPerPacket = (format.bytesPerPacket - headerSize * channels) * 2 / channels + framesInHeader;
}

// The cookie is a 'frma' atom and a 'QDCA' atom with the codec's parameters.
void completeQDesign(AudioStreamBasicDescription& format, std::span<const uint8_t> cookie)
{
    constexpr size_t kFramesOffset = 36, kBytesOffset = 44;
    // Both fields are taken or neither, so that the frame and byte counts always belong together.
    if (cookie.size() < kBytesOffset + sizeof(uint32_t))
        return;
    format.framesPerPacket = fieldOf<uint32_t>(cookie, kFramesOffset);
    format.bytesPerPacket = fieldOf<uint32_t>(cookie, kBytesOffset);
}

void completeFromCookie(AudioStreamBasicDescription& format, std::span<const uint8_t> cookie)
{
    constexpr size_t kQCELPRateOffset = 24;
    constexpr uint32_t kQCELPHalfRateBytes = 17;
    constexpr double kLowestMPEG1Rate = 32000;
    switch (format.formatID) {
    case kFormatMSADPCM:
    case kFormatIMAADPCM: completeADPCM(format, cookie); break;
    case kFormatQDesign:
    case kFormatQDesign2: completeQDesign(format, cookie); break;
    case kFormatQCELP:
        if (fieldOf<uint8_t>(cookie, kQCELPRateOffset) == 'H')
            format.bytesPerPacket = kQCELPHalfRateBytes;
        break;
    case kFormatMP3:
        // Below 32 kHz an MP3 packet holds 576 frames instead of 1152. An unknown rate of 0 keeps
        // the larger count.
        if (format.sampleRate > 0 && format.sampleRate < kLowestMPEG1Rate)
            format.framesPerPacket /= 2;
        break;
    case kFormatAAC:
        // The fallback if the descriptor cannot be read. Otherwise the next assignment overwrites
        // everything, including the caller's sample rate and channel count.
        format.formatFlags = kAACLowComplexity;
        if (const auto stream = describeESDescriptor(cookie))
            format = stream->format;
        break;
    }
}

// The layout tags of the channel configurations 1 to 7 of MPEG-4 audio.
constexpr uint32_t kAACLayoutTags[] = {
    100 << 16 | 1, 101 << 16 | 2, 114 << 16 | 3, 116 << 16 | 4, 120 << 16 | 5, 124 << 16 | 6, 127 << 16 | 8};
// The low 16 bits of a tag hold the number of channels, which is added with a bitwise or.
constexpr uint32_t kDiscreteChannelsTag = 147 << 16;

}  // namespace

AudioStreamBasicDescription linearPCM(double sampleRate, uint32_t channels, uint32_t bits, uint32_t flags)
{
    // Rounds up to whole bytes: 20-bit stereo takes 3 * 2 = 6 bytes per frame. Its samples do not
    // fill their bytes, so they are flagged as aligned high instead of packed.
    const uint32_t bytesPerFrame = (bits + 7) / 8 * channels;
    return {.sampleRate = sampleRate,
        .formatID = kLinearPCM,
        .formatFlags = flags | (bits % 8 == 0 ? kPCMIsPacked : kPCMIsAlignedHigh),
        .bytesPerPacket = bytesPerFrame,
        .framesPerPacket = 1,
        .bytesPerFrame = bytesPerFrame,
        .channelsPerFrame = channels,
        .bitsPerChannel = bits};
}

OSStatus complete(AudioStreamBasicDescription& format, std::span<const uint8_t> cookie)
{
    if (format.formatID == kLinearPCM)
        return 0;
    const auto* codec = codecs::codecFor(format.formatID);
    if (!codec)
        return kAudioUnsupportedFormat;
    // A count of 0 in the table means that the codec has no fixed one; the caller's packet sizes
    // are then kept.
    if (codec->framesPerPacket > 0) {
        format.framesPerPacket = codec->framesPerPacket;
        format.bytesPerPacket = codec->bytesPerChannel * format.channelsPerFrame;
    }
    // With one frame per packet, packet and frame are the same, so the frame size and sample width
    // are known. For other codecs both are 0.
    const bool codesEachSample = codec->framesPerPacket == 1;
    format.bytesPerFrame = codesEachSample ? format.bytesPerPacket : 0;
    format.bitsPerChannel = codesEachSample ? 8 * codec->bytesPerChannel : 0;
    // Must follow the table's values, which it overrides or, for MP3, halves.
    completeFromCookie(format, cookie);
    return 0;
}

bool isExternallyFramed(const AudioStreamBasicDescription& format)
{
    // A 0 in either field stands for a size that varies from packet to packet.
    return format.formatID != kLinearPCM && (format.bytesPerPacket == 0 || format.framesPerPacket == 0);
}

std::optional<std::string> nameOf(const AudioStreamBasicDescription& format)
{
    if (format.formatID == kLinearPCM)
        return "Linear PCM";
    const auto* codec = codecs::codecFor(format.formatID);
    return codec ? std::optional<std::string>(codec->name) : std::nullopt;
}

bool isDecodable(uint32_t formatID)
{
    const auto* codec = codecs::codecFor(formatID);
    // A table entry is not enough, since FFmpeg can be built without a given decoder.
    return formatID == kLinearPCM || (codec && avcodec_find_decoder(codec->id));
}

std::vector<uint32_t> decodableFormatIDs()
{
    std::vector<uint32_t> ids {kLinearPCM};
    for (const auto& codec : codecs::allCodecs())
        if (isDecodable(codec.formatID))
            ids.push_back(codec.formatID);
    return ids;
}

uint32_t prerollFrames(const AudioStreamBasicDescription& format)
{
    const auto* codec = codecs::codecFor(format.formatID);
    // The table's packet length has precedence; the format's own is used where the codec has no
    // fixed one. Unknown formats, and codecs without preroll, give 0.
    return codec
        ? codec->prerollPackets * (codec->framesPerPacket > 0 ? codec->framesPerPacket : format.framesPerPacket)
        : 0;
}

void fillWithSilence(const AudioStreamBasicDescription& format, std::span<uint8_t> frames)
{
    // Zero bytes are already silence for signed and float samples; unsigned ones also need their
    // highest bit set below.
    std::ranges::fill(frames, 0);
    // In non-interleaved formats bytesPerFrame covers a single channel.
    const uint32_t samplesInFrame =
        format.formatFlags & kPCMIsNonInterleaved ? 1 : std::max(format.channelsPerFrame, 1U);
    const uint32_t width = format.bytesPerFrame / samplesInFrame;
    // A sample aligned high has its top bit at the top of its container, whatever its own width.
    const uint32_t bits = format.formatFlags & kPCMIsAlignedHigh ? 8 * width : format.bitsPerChannel;
    // Also rejects a width of 0, with which the loop below would never advance.
    if (format.formatFlags & (kPCMIsFloat | kPCMIsSigned) || bits == 0 || bits > 8 * width)
        return;
    // The byte that holds the top bit, counted from the least significant. For 12 bits aligned low
    // in 2 bytes it is byte 1, which gets 1 << 3, so the sample becomes 0x0800, the middle of the
    // range. In big-endian order that byte comes first.
    const uint32_t place = (bits - 1) / 8;
    for (size_t at = format.formatFlags & kPCMIsBigEndian ? width - 1 - place : place; at < frames.size(); at += width)
        frames[at] = uint8_t(1 << (bits - 1) % 8);
}

std::optional<ElementaryStream> describeESDescriptor(std::span<const uint8_t> descriptor)
{
    constexpr uint32_t kWithSBR = 5, kWithParametricStereo = 29;
    const auto stored = codecs::audioSpecificConfigIn(descriptor);
    CABitReader reader(stored);
    AudioSpecificConfig config;
    if (stored.size() < 2 || ParseAudioSpecificConfig(reader, uint32_t(stored.size()), config) != 0)
        return std::nullopt;
    // The first five bits are the object type as stored. If the parser reports another one, the
    // stored type announced an extension such as SBR around the core codec.
    const bool isExplicit = stored[0] >> 3 != config.audioObjectType;
    const uint32_t channels = config.numChannels(), configuration = config.channelConfiguration;
    // Frequency indices 13 and 14 are reserved. Configuration 0 is allowed although the table has
    // no entry for it; those above 7 are refused.
    if (config.samplingFrequencyIndex == 13 || config.samplingFrequencyIndex == 14 || config.samplingFrequency == 0
        || channels == 0 || configuration > std::size(kAACLayoutTags))
        return std::nullopt;
    // The flags carry the object type: 2 for plain low complexity, 5 for explicit SBR, 29 if
    // parametric stereo is present too. Configuration 2 gets the tag 101 << 16 | 2, while
    // configuration 0 with two channels gets 147 << 16 | 2, which names no speakers.
    return ElementaryStream {{.sampleRate = double(config.samplingFrequency),
                                 .formatID = kFormatAAC,
                                 .formatFlags = !isExplicit ? config.audioObjectType
                                     : config.psPresentFlag ? kWithParametricStereo
                                                            : kWithSBR,
                                 .framesPerPacket = codecs::codecFor(kFormatAAC)->framesPerPacket,
                                 .channelsPerFrame = channels},
        configuration == 0 ? kDiscreteChannelsTag | channels : kAACLayoutTags[configuration - 1]};
}

}  // namespace audioformat
