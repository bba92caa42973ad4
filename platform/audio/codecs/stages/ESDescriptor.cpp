/*
 * Writes and finds the AudioSpecificConfig inside its nested descriptors. Each descriptor is a
 * tag, a length and its content, so writing goes from the inside out: a part must be complete
 * before its length can be put in front of it. Reading copies nothing; the result points into the
 * caller's bytes and is valid as long as they are.
 */
#include "platform/audio/codecs/stages/ESDescriptor.h"

#include "platform/audio/codecs/AudioSpecificConfig.h"

namespace codecs {

namespace {

enum Tag : uint8_t { kESTag = 3, kDecoderConfigTag = 4, kDecoderSpecificInfoTag = 5, kSLConfigTag = 6 };

constexpr uint8_t kMPEG4Audio = 0x40;
// The stream type fills the upper six bits, followed by a clear upstream flag and a reserved bit
// that is set: 0x15.
constexpr uint8_t kAudioStream = 5 << 2 | 1;
constexpr uint8_t kPredefinedForFiles = 2;
constexpr int kLengthBytes = 4;

// Lengths are written in four bytes: some readers of CAF files rely on that.
void writeDescriptor(ByteWriter& writer, Tag tag, std::span<const uint8_t> content)
{
    writer.write<uint8_t>(tag);
    // Seven bits to a byte, highest first; the top bit says that another byte follows. A length of
    // 200 becomes 80 80 81 48.
    for (int group = kLengthBytes - 1; group >= 0; --group)
        writer.write<uint8_t>(uint8_t((content.size() >> (7 * group) & 0x7F) | (group > 0 ? 0x80 : 0)));
    writer.writeBytes(content);
}

}  // namespace

std::span<const uint8_t> audioSpecificConfigIn(std::span<const uint8_t> descriptor)
{
    CABitReader reader(descriptor);
    audioformat::ESDescriptorInfo info;
    const OSStatus status = ParseESDescriptorHeader(reader, info);
    // After the header, the reader stands at the first byte of the configuration. The stated size
    // may exceed the data and is checked before the span is cut.
    const size_t start = reader.BitsRead() / 8, size = info.decoder.audioSize;
    return status == 0 && start + size <= descriptor.size() ? descriptor.subspan(start, size)
                                                            : std::span<const uint8_t>();
}

std::vector<uint8_t> makeESDescriptor(std::span<const uint8_t> config, uint32_t bitRate, uint32_t bufferSize)
{
    ByteWriter decoderConfig;
    decoderConfig.write<uint8_t>(kMPEG4Audio);
    // The stream type shares a word with the buffer size, which must fit in 24 bits: 1536 gives
    // 0x15000600.
    decoderConfig.write<uint32_t>(uint32_t(kAudioStream) << 24 | bufferSize);
    decoderConfig.write<uint32_t>(bitRate);  // the highest
    decoderConfig.write<uint32_t>(bitRate);  // the average
    writeDescriptor(decoderConfig, kDecoderSpecificInfoTag, config);

    ByteWriter stream;
    stream.writeZeros(3);  // ID and flags
    writeDescriptor(stream, kDecoderConfigTag, decoderConfig.data());
    writeDescriptor(stream, kSLConfigTag, {&kPredefinedForFiles, 1});

    ByteWriter descriptor;
    writeDescriptor(descriptor, kESTag, stream.data());
    return descriptor.takeData();
}

}  // namespace codecs
