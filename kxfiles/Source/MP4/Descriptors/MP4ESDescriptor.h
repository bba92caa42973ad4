// The ES descriptor, which says how a track's samples are decoded, and the descriptors in it.
#pragma once

#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"

class MP4DecoderConfigDescriptor final : public MP4Descriptor {
public:
    MP4DecoderConfigDescriptor() : MP4Descriptor(mp4::kDecoderConfigTag) {}

    uint8_t objectTypeIndication = 0;
    uint8_t streamType = 0;  // 6 bits
    uint8_t upstream = 0;    // as stored: 0 or 2
    uint32_t bufferSizeDB = 0;
    uint32_t maxBitrate = 0;
    uint32_t avgBitrate = 0;
    std::unique_ptr<MP4Descriptor> decoderSpecificInfo;

private:
    void code(MP4Coder& coder) override;
};

struct MP4SLConfig {
    uint8_t predefined = 0;
    bool useAccessUnitStartFlag = false;
    bool useAccessUnitEndFlag = false;
    bool useRandomAccessPointFlag = false;
    bool useRandomAccessUnitsOnlyFlag = false;
    bool usePaddingFlag = false;
    bool useTimestampsFlag = false;
    bool useIdleFlag = false;
    bool durationFlag = false;
    uint32_t timestampResolution = 0;
    uint32_t OCRResolution = 0;
    uint8_t timestampLength = 0;
    uint8_t OCRLength = 0;
    uint8_t AULength = 0;
    uint8_t instantBitrateLength = 0;
    uint8_t degradationPriorityLength = 0;  // 4 bits
    uint8_t AUSeqNumLength = 0;             // 5 bits
    uint8_t packetSeqNumLength = 0;         // 5 bits
    uint32_t timeScale = 0;
    uint16_t AUDuration = 0;
    uint16_t CUDuration = 0;
    // Never stored in files.
    uint64_t startDecodingTimeStamp = 0;
    uint64_t startCompositionTimeStamp = 0;
};

// How a stream is divided into packets. Files use the predefined configuration 2. A configuration without time stamps
// cannot be written.
class MP4SLConfigDescriptor final : public MP4Descriptor {
public:
    static constexpr uint8_t kPredefinedForFiles = 2;

    explicit MP4SLConfigDescriptor(const MP4SLConfig& values = {}) : MP4Descriptor(mp4::kSLConfigTag), config(values) {}

    MP4SLConfig config;

private:
    void code(MP4Coder& coder) override;
    void codeFlags(MP4Coder& coder);
    void codeLengths(MP4Coder& coder);
};

class MP4ES_Descriptor final : public MP4Descriptor {
public:
    MP4ES_Descriptor() : MP4Descriptor(mp4::kESDescriptorTag) {}

    uint16_t ESID = 0;
    uint16_t dependsOnES = 0;  // 0: none
    uint8_t streamPriority = 0;
    uint16_t OCRESID = 0;  // 0: none
    MP4Handle URLString;

    std::unique_ptr<MP4DecoderConfigDescriptor> decoderConfig;
    std::unique_ptr<MP4SLConfigDescriptor> slConfig;
    std::unique_ptr<MP4Descriptor> ipiPointer;
    std::unique_ptr<MP4Descriptor> qosDescriptor;
    MP4Descriptors contentIdentifiers;
    MP4Descriptors languageDescriptors;
    MP4Descriptors ipmpPointers;
    MP4Descriptors otherDescriptors;

    // Fails for a second descriptor of the first four types.
    MP4Err addDescriptor(std::unique_ptr<MP4Descriptor> descriptor) override;

private:
    void code(MP4Coder& coder) override;
};
