// Descriptors and commands of MPEG-4 systems (ISO/IEC 14496-1). Each begins with a tag and its size, which is written
// in four bytes whatever it was when it was read.
#pragma once

#include <memory>

#include "kxfiles/Source/MP4/MP4Coder.h"

namespace mp4 {

enum DescriptorTag : uint8_t {
    kObjectDescriptorTag = 1,
    kInitialObjectDescriptorTag = 2,
    kESDescriptorTag = 3,
    kDecoderConfigTag = 4,
    kDecoderSpecificInfoTag = 5,
    kSLConfigTag = 6,
    kIPIPointerTag = 9,
    kIPMPPointerTag = 10,
    kQoSTag = 12,
    kESIDIncTag = 14,
    kESIDRefTag = 15,
    // The tags of the object descriptors in the 'iods' atom of a file.
    kFileInitialObjectDescriptorTag = 0x10,
    kFileObjectDescriptorTag = 0x11,
    kOtherIPMPPointerTag = 21,
    kLanguageTag = 0x43,
    kIPMPToolListTag = 0x60,
    kIPMPToolDescriptorTag = 0x62,
    kIPMPToolTag = 0x63,
};

enum CommandTag : uint8_t {
    kObjectDescriptorUpdateTag = 1,
    kESDescriptorUpdateTag = 3,
    kIPMPToolDescriptorUpdateTag = 9,
};

}  // namespace mp4

class MP4Descriptor : public MP4Record {
public:
    explicit MP4Descriptor(uint8_t descriptorTag) : tag(descriptorTag) {}

    uint8_t tag;

    // Adds a descriptor inside this one. Most types cannot contain any.
    virtual MP4Err addDescriptor(std::unique_ptr<MP4Descriptor>) { return MP4ErrBadArgument; }

protected:
    void codeHeader(MP4Coder& coder) override;
    // Reads all descriptors that follow.
    void readDescriptors(MP4Coder& coder);
};

using MP4Descriptors = std::vector<std::unique_ptr<MP4Descriptor>>;

// Only for writing and measuring.
void codeDescriptors(MP4Coder& coder, std::initializer_list<const MP4Descriptors*> lists);

// A descriptor or command of an unsupported type.
class MP4DefaultDescriptor final : public MP4Descriptor {
public:
    using MP4Descriptor::MP4Descriptor;

    MP4Handle data;

private:
    void code(MP4Coder& coder) override { coder.rest(data, "data"); }
};

MP4Err MP4ParseDescriptor(MP4InputStream& stream, std::unique_ptr<MP4Descriptor>& descriptor);
MP4Err MP4ParseCommand(MP4InputStream& stream, std::unique_ptr<MP4Descriptor>& command);
MP4Err MP4CopyDescriptor(MP4Descriptor& descriptor, std::unique_ptr<MP4Descriptor>& copy);

// The size after a tag: seven bits per byte, most significant first; the top bit is set in all bytes except the last.
uint32_t readDescriptorSize(MP4InputStream& stream);
void writeDescriptorSize(MP4Coder& coder, uint32_t size);
