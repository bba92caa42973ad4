// Parsers for the configuration of an MPEG-4 audio decoder (ISO/IEC 14496-3) and the ES descriptor around it (ISO/IEC
// 14496-1). Fields are named as in the standards. Past the end of the data, zeros are read.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/audio/codecs/AudioTypes.h"
#include "platform/audio/codecs/CABitReader.h"

namespace audioformat {

// Channel configuration of a stream that uses none of the predefined ones.
struct ProgramConfigInfo {
    struct Element {
        bool isPair = false;  // for coupling elements: independently switched
        uint8_t tag = 0;
    };
    using Elements = std::vector<Element>;

    uint32_t elementInstanceTag = 0;
    uint32_t objectType = 0;
    uint32_t samplingFrequencyIndex = 0;
    Elements front, side, back, lfe, associatedData, coupling;
    std::optional<uint8_t> monoMixdownElement, stereoMixdownElement;
    std::optional<uint8_t> matrixMixdown;  // index and pseudo-surround flag
    std::string comment;

    uint32_t numChannels() const;
};

struct AudioSpecificConfig {
    uint32_t audioObjectType = 0;
    uint32_t samplingFrequencyIndex = 0;
    uint32_t samplingFrequency = 0;  // 0xFFFFFFFF if the index is reserved
    uint32_t channelConfiguration = 0;
    uint32_t epConfig = 0;

    // Spectral band replication (SBR), which doubles the sample rate, and parametric stereo.
    uint32_t extensionAudioObjectType = 0;
    uint32_t extensionSamplingFrequencyIndex = 0;
    uint32_t extensionSamplingFrequency = 0;
    bool sbrPresentFlag = false;
    bool psPresentFlag = false;

    // For the AAC family.
    bool frameLengthFlag = false;  // shorter frames
    bool dependsOnCoreCoder = false;
    uint32_t coreCoderDelay = 0;
    bool extensionFlag = false;
    ProgramConfigInfo programConfig;
    uint32_t layerNr = 0;
    uint32_t numOfSubFrame = 0;
    uint32_t layer_length = 0;
    bool aacSectionDataResilienceFlag = false;
    bool aacScalefactorDataResilienceFlag = false;
    bool aacSpectralDataResilienceFlag = false;
    bool extensionFlag3 = false;

    // For CELP.
    bool isBaseLayer = false;
    bool ExcitationMode = false;
    bool SampleRateMode = false;
    bool FineRateControl = false;
    bool SilenceCompression = false;
    uint32_t RPE_Configuration = 0;
    uint32_t MPE_Configuration = 0;
    uint32_t NumEnhLayers = 0;
    bool BandwidthScalabilityMode = false;
    bool isBWSLayer = false;
    uint32_t BWS_configuration = 0;
    uint32_t CELP_BRS_id = 0;

    uint32_t numChannels() const;
};

struct DecoderConfigInfo {
    uint32_t objectTypeIndication = 0;
    uint32_t streamType = 0;
    bool upStream = false;
    uint32_t bufferSizeDB = 0;
    uint32_t maxBitrate = 0;
    uint32_t avgBitrate = 0;
    uint32_t audioSize = 0;  // in bytes
    AudioSpecificConfig audio;
};

struct ESDescriptorInfo {
    uint32_t length = 0;
    uint32_t totalLength = 0;
    uint32_t ES_ID = 0;
    uint32_t streamPriority = 0;
    std::optional<uint32_t> dependsOn_ES_ID;
    std::string URLstring;
    DecoderConfigInfo decoder;
};

constexpr OSStatus kNotAnESDescriptor = -206;
constexpr OSStatus kUnexpectedDescriptor = bytes::fourCC("what");

// These return one of the statuses above, or 0.
OSStatus ParseESDescriptor(CABitReader& reader, ESDescriptorInfo& info);
// Parses only up to the decoder's configuration, which may be for any codec.
OSStatus ParseESDescriptorHeader(CABitReader& reader, ESDescriptorInfo& info);
// Parses only the configuration, which is `size` bytes long.
OSStatus ParseAudioSpecificConfig(CABitReader& reader, uint32_t size, AudioSpecificConfig& config);
// Returns how many bits it read.
uint32_t ParseProgramConfigElement(CABitReader& reader, ProgramConfigInfo& info);

// The format ID is 0 for unknown audio object types.
AudioStreamBasicDescription DescriptionFromAudioSpecificConfig(const AudioSpecificConfig& config);

// ---- Offered: Corvina does not call these ----

OSStatus ParseDecoderConfig(CABitReader& reader, DecoderConfigInfo& info);

}  // namespace audioformat
