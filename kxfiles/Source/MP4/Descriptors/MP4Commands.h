// The commands that the samples of an object descriptor stream consist of.
#pragma once

#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"

class MP4ObjectDescriptorUpdate final : public MP4Descriptor {
public:
    MP4ObjectDescriptorUpdate() : MP4Descriptor(mp4::kObjectDescriptorUpdateTag) {}

    MP4Descriptors objectDescriptors;
    MP4Descriptors otherDescriptors;

    MP4Err addDescriptor(std::unique_ptr<MP4Descriptor> descriptor) override;

private:
    void code(MP4Coder& coder) override;
};

// Describes new streams of an object, or refers to their tracks.
class MP4ESDescriptorUpdate final : public MP4Descriptor {
public:
    MP4ESDescriptorUpdate() : MP4Descriptor(mp4::kESDescriptorUpdateTag) {}

    uint16_t objectDescriptorID = 0;  // 10 bits
    MP4Descriptors esDescriptors;
    MP4Descriptors otherDescriptors;
    MP4Descriptors esIdRefs;

    MP4Err addDescriptor(std::unique_ptr<MP4Descriptor> descriptor) override;
    void removeESDescriptors() { esDescriptors.clear(); }

private:
    void code(MP4Coder& coder) override;
};

class MP4IPMPToolDescriptorUpdate final : public MP4Descriptor {
public:
    MP4IPMPToolDescriptorUpdate() : MP4Descriptor(mp4::kIPMPToolDescriptorUpdateTag) {}

    MP4Descriptors toolDescriptors;

    // Accepts only tool descriptors.
    MP4Err addDescriptor(std::unique_ptr<MP4Descriptor> descriptor) override;

private:
    void code(MP4Coder& coder) override;
};
