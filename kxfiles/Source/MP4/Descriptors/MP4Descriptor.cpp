/*
 * Parses descriptors and commands from a stream and writes their common header. parseWith() reads
 * the tag and size, has a factory make the object for the tag and lets that object parse its body.
 * Containers read their children with readDescriptors(), which passes each one to addDescriptor(),
 * and write them with codeDescriptors(). Errors collect in the status of the stream or coder,
 * which the loops check.
 */
#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"

#include "kxfiles/Source/MP4/Descriptors/MP4Commands.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"
#include "kxfiles/Source/MP4/Descriptors/MP4IPMPDescriptors.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"

using namespace mp4;

namespace {

// Four groups of seven bits hold sizes up to 268435455.
constexpr int kSizeBytes = 4;

std::unique_ptr<MP4Descriptor> makeDescriptor(uint8_t tag)
{
    switch (tag) {
    case kObjectDescriptorTag:
    case kFileObjectDescriptorTag: return std::make_unique<MP4ObjectDescriptor>();
    case kInitialObjectDescriptorTag:
    case kFileInitialObjectDescriptorTag: return std::make_unique<MP4InitialObjectDescriptor>();
    case kESDescriptorTag: return std::make_unique<MP4ES_Descriptor>();
    case kDecoderConfigTag: return std::make_unique<MP4DecoderConfigDescriptor>();
    case kSLConfigTag: return std::make_unique<MP4SLConfigDescriptor>();
    case kIPMPPointerTag:
    case kOtherIPMPPointerTag: return std::make_unique<MP4IPMPDescriptorPointer>(tag);
    case kESIDIncTag: return std::make_unique<MP4ES_ID_IncDescriptor>();
    case kESIDRefTag: return std::make_unique<MP4ES_ID_RefDescriptor>();
    case kIPMPToolListTag: return std::make_unique<MP4IPMPToolListDescriptor>();
    case kIPMPToolDescriptorTag: return std::make_unique<MP4IPMPToolDescriptor>();
    case kIPMPToolTag: return std::make_unique<MP4IPMPTool>();
    // An unknown tag is no error: its bytes are kept and can be written again.
    default: return std::make_unique<MP4DefaultDescriptor>(tag);
    }
}

// Commands need their own factory because their tags overlap with those of descriptors: 3 is an ES
// descriptor there and an ES descriptor update here.
std::unique_ptr<MP4Descriptor> makeCommand(uint8_t tag)
{
    switch (tag) {
    case kObjectDescriptorUpdateTag: return std::make_unique<MP4ObjectDescriptorUpdate>();
    case kESDescriptorUpdateTag: return std::make_unique<MP4ESDescriptorUpdate>();
    case kIPMPToolDescriptorUpdateTag: return std::make_unique<MP4IPMPToolDescriptorUpdate>();
    default: return std::make_unique<MP4DefaultDescriptor>(tag);
    }
}

MP4Err parseWith(auto make, const char* kind, MP4InputStream& stream, std::unique_ptr<MP4Descriptor>& result)
{
    // Cleared first, so that the result is null after a failure.
    result.reset();
    const uint64_t start = stream.tell();
    const auto tag = stream.read<uint8_t>("class tag");
    const uint32_t size = readDescriptorSize(stream);
    const uint64_t headerSize = stream.tell() - start;
    const MP4InputStream::Section body(stream, size);
    if (stream.status() != MP4ErrNone)
        return stream.status();
    auto parsed = make(tag);
    // The total counts the header as it was read: a tag, one size byte and a body of 10 bytes give
    // 12.
    parsed->size = uint32_t(headerSize + size);
    stream.message("%s has tag 0x%02x and size %u", kind, tag, parsed->size);
    if (parsed->parse(stream) == MP4ErrNone)
        result = std::move(parsed);
    return stream.status();
}

}  // namespace

uint32_t readDescriptorSize(MP4InputStream& stream)
{
    uint64_t size = 0;
    uint8_t group = 0;
    do {
        group = stream.read<uint8_t>("size byte");
        // The bytes 0x81 0x05 give 1 * 128 + 5 = 133.
        size = size << 7 | (group & 0x7F);
        // Checked after each byte, so the 64-bit value cannot overflow before the loop stops.
        if (size > UINT32_MAX / 2)
            stream.fail(MP4ErrMalformed);
    } while (group & 0x80 && stream.status() == MP4ErrNone);
    return uint32_t(size);
}

void writeDescriptorSize(MP4Coder& coder, uint32_t size)
{
    if (size >> (7 * kSizeBytes) != 0)
        coder.fail(MP4ErrSizeTooLarge);
    // Leading groups are written even if they are zero: 133 becomes 0x80 0x80 0x81 0x05.
    for (int i = kSizeBytes - 1; i >= 0; --i) {
        auto group = uint8_t((size >> (7 * i) & 0x7F) | (i > 0 ? 0x80 : 0));
        coder.field(group);
    }
}

void MP4Descriptor::codeHeader(MP4Coder& coder)
{
    coder.field(tag);
    // `size` includes the five bytes of the header, so a total of 25 stores 20. Before the size is
    // known, 0 is written, which takes just as many bytes.
    const bool isMeasured = size > kSizeBytes;
    writeDescriptorSize(coder, isMeasured ? size - 1 - kSizeBytes : 0);
}

void MP4Descriptor::readDescriptors(MP4Coder& coder)
{
    std::unique_ptr<MP4Descriptor> descriptor;
    // A child that addDescriptor() refuses fails the coder and so ends the loop.
    while (coder.status() == MP4ErrNone && coder.left() > 0)
        if (MP4ParseDescriptor(coder.stream(), descriptor) == MP4ErrNone)
            coder.fail(addDescriptor(std::move(descriptor)));
}

void codeDescriptors(MP4Coder& coder, std::initializer_list<const MP4Descriptors*> lists)
{
    // The order of the lists is the order in the output. Entries must not be null.
    for (const auto* list : lists)
        for (const auto& descriptor : *list)
            coder.record(*descriptor);
}

MP4Err MP4ParseDescriptor(MP4InputStream& stream, std::unique_ptr<MP4Descriptor>& descriptor)
{
    return parseWith(makeDescriptor, "descriptor", stream, descriptor);
}

MP4Err MP4ParseCommand(MP4InputStream& stream, std::unique_ptr<MP4Descriptor>& command)
{
    return parseWith(makeCommand, "command", stream, command);
}

MP4Err MP4CopyDescriptor(MP4Descriptor& descriptor, std::unique_ptr<MP4Descriptor>& copy)
{
    // Copies by writing and parsing again. The bytes are parsed as a descriptor, so a command must
    // not be passed: its tag would select another class.
    MP4Handle stored;
    if (const MP4Err error = descriptor.serialise(stored))
        return error;
    MP4InputStream stream(stored);
    return MP4ParseDescriptor(stream, copy);
}
