#include "platform/audio/codecs/stages/ESDescriptor.h"

#include "platform/base/Bytes.h"

namespace codecs {

namespace {

enum Tag : uint8_t { kESTag = 3, kDecoderConfigTag = 4, kDecoderSpecificInfoTag = 5, kSLConfigTag = 6 };
enum ESFlags : uint8_t { kDependsOnStream = 0x80, kHasURL = 0x40, kHasClockStream = 0x20 };

constexpr size_t kDecoderConfigFieldsSize = 13;
constexpr uint8_t kMPEG4Audio = 0x40;
constexpr uint8_t kAudioStream = 5 << 2 | 1;
constexpr uint8_t kPredefinedForFiles = 2;
constexpr int kLengthBytes = 4;

// Reads a descriptor's tag and length; 0 when it has another tag.
size_t enter(ByteReader& reader, Tag tag)
{
    if (reader.read<uint8_t>() != tag)
        return 0;
    size_t length = 0;
    for (int i = 0; i < kLengthBytes; ++i) {
        const auto group = reader.read<uint8_t>();
        length = length << 7 | (group & 0x7F);
        if (group < 0x80)
            break;
    }
    return length;
}

// Lengths are written in four bytes: some readers of CAF files rely on that.
void writeDescriptor(ByteWriter& writer, Tag tag, std::span<const uint8_t> content)
{
    writer.write<uint8_t>(tag);
    for (int group = kLengthBytes - 1; group >= 0; --group)
        writer.write<uint8_t>(uint8_t((content.size() >> (7 * group) & 0x7F) | (group > 0 ? 0x80 : 0)));
    writer.writeBytes(content);
}

}  // namespace

std::span<const uint8_t> audioSpecificConfigIn(std::span<const uint8_t> descriptor)
{
    ByteReader reader(descriptor);
    if (enter(reader, kESTag) == 0)
        return {};
    reader.skip(sizeof(uint16_t));  // the stream's ID
    const auto flags = reader.read<uint8_t>();
    if (flags & kDependsOnStream)
        reader.skip(sizeof(uint16_t));
    if (flags & kHasURL)
        reader.skip(reader.read<uint8_t>());
    if (flags & kHasClockStream)
        reader.skip(sizeof(uint16_t));
    if (enter(reader, kDecoderConfigTag) == 0)
        return {};
    reader.skip(kDecoderConfigFieldsSize);
    return reader.readBytes(enter(reader, kDecoderSpecificInfoTag));
}

std::vector<uint8_t> makeESDescriptor(std::span<const uint8_t> config, uint32_t bitRate, uint32_t bufferSize)
{
    ByteWriter decoderConfig;
    decoderConfig.write<uint8_t>(kMPEG4Audio);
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
