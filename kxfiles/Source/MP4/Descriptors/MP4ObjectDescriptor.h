// Object descriptors, which name the streams of a presentation. A file has an initial one in its 'iods' atom.
#pragma once

#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"

class MP4ES_ID_IncDescriptor final : public MP4Descriptor {
public:
    explicit MP4ES_ID_IncDescriptor(uint32_t track = 0) : MP4Descriptor(mp4::kESIDIncTag), trackID(track) {}

    uint32_t trackID;

private:
    void code(MP4Coder& coder) override { coder.field(trackID, "trackID"); }
};

class MP4ES_ID_RefDescriptor final : public MP4Descriptor {
public:
    explicit MP4ES_ID_RefDescriptor(uint16_t index = 0) : MP4Descriptor(mp4::kESIDRefTag), refIndex(index) {}

    uint16_t refIndex;  // counts from 1, in the track reference

private:
    void code(MP4Coder& coder) override { coder.field(refIndex, "refIndex"); }
};

class MP4ObjectDescriptor : public MP4Descriptor {
public:
    explicit MP4ObjectDescriptor(uint8_t descriptorTag = mp4::kObjectDescriptorTag) : MP4Descriptor(descriptorTag) {}

    uint16_t objectDescriptorID = 0;  // 10 bits
    MP4Handle URLString;
    MP4Descriptors esIdIncs;
    MP4Descriptors esDescriptors;
    MP4Descriptors ociDescriptors;
    MP4Descriptors ipmpPointers;
    MP4Descriptors otherDescriptors;
    MP4Descriptors esIdRefs;

    MP4Err addDescriptor(std::unique_ptr<MP4Descriptor> descriptor) override;
    void removeESDescriptors() { esDescriptors.clear(); }

protected:
    void code(MP4Coder& coder) override;
    void readLists(MP4Coder& coder);
};

class MP4InitialObjectDescriptor final : public MP4ObjectDescriptor {
public:
    MP4InitialObjectDescriptor() : MP4ObjectDescriptor(mp4::kFileInitialObjectDescriptorTag) {}

    bool inlineProfileFlag = false;
    uint8_t OD_profileAndLevel = 0;
    uint8_t scene_profileAndLevel = 0;
    uint8_t audio_profileAndLevel = 0;
    uint8_t visual_profileAndLevel = 0;
    uint8_t graphics_profileAndLevel = 0;

private:
    // If there is a URL, only the URL and `otherDescriptors` are stored.
    void code(MP4Coder& coder) override;
};
