// Adds samples to the media of a new movie, and finds and reads those of an opened one.
// Samples and sample descriptions count from 1. Times are in units of the media.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4MediaAtoms.h"

// ---- Writing

// Each call creates a chunk. The first one needs a description (MP4TrackNewSampleDescription).
MP4Err MP4MediaAddSamples(MP4MediaAtom& media, const MP4SampleBatch& batch, std::span<const uint8_t> data);
// Updates the media's duration.
MP4Err MP4MediaEndEdits(MP4MediaAtom& media);

// ---- The media as a whole

MP4Err MP4MediaGetTimeScale(const MP4MediaAtom& media, uint32_t& timeScale);
MP4Err MP4MediaGetDuration(MP4MediaAtom& media, uint64_t& duration);
// The sum of the samples' durations.
MP4Err MP4MediaGetDecodeDuration(const MP4MediaAtom& media, uint32_t& duration);
// The type of media, such as 'soun', and its name.
MP4Err MP4MediaGetHandlerDescription(const MP4MediaAtom& media, uint32_t& handlerType, std::string* name = nullptr);

// ---- Sample descriptions

// The configuration of a decoder.
struct MP4DecoderSettings {
    uint8_t objectType = 0;
    uint8_t streamType = 0;
    uint8_t upstream = 0;
    uint32_t bufferSize = 0;
    uint32_t maxBitrate = 0;
    uint32_t avgBitrate = 0;
    MP4Handle decoderSpecificInfo;  // without its tag and size
};

// The serialised sample entry.
MP4Err MP4MediaGetSampleDescription(
    const MP4MediaAtom& media, uint32_t index, MP4Handle& description, uint32_t* dataReferenceIndex = nullptr);
// Its 'esds' atom.
MP4Err MP4MediaGetSampleDescriptionESD(const MP4MediaAtom& media, uint32_t index, MP4Handle& description);
MP4Err MP4MediaGetESDescriptor(const MP4MediaAtom& media, uint32_t index, MP4ES_Descriptor*& descriptor);
// Changes nothing if there are none.
MP4Err MP4MediaGetDecoderConfig(const MP4MediaAtom& media, uint32_t index, MP4DecoderSettings& settings);
MP4Err MP4MediaGetSampleDescriptionIndexAtTime(const MP4MediaAtom& media, int64_t time, uint32_t& index);

// ---- Samples

struct MP4Sample {
    enum Flags : uint32_t { kIsNoSyncSample = 1, kHasCompositionOffset = 2 };

    uint32_t size = 0;
    uint64_t offset = 0;  // from the start of the movie's samples
    uint64_t decodeTime = 0;
    uint32_t compositionOffset = 0;  // from the decoding time to the presentation time
    uint32_t duration = 0;
    uint32_t flags = 0;
    uint32_t sampleDescriptionIndex = 0;
    uint8_t paddingBits = 0xF8;

    uint64_t compositionTime() const { return decodeTime + compositionOffset; }
};

MP4Err MP4MediaGetSampleReference(const MP4MediaAtom& media, uint32_t number, MP4Sample& sample);
// Fails if the buffer is too small.
MP4Err MP4MediaGetSample(MP4MediaAtom& media, uint32_t number, std::span<uint8_t> buffer, MP4Sample& sample);
MP4Err MP4MediaGetSample(MP4MediaAtom& media, uint32_t number, MP4Handle& data, MP4Sample& sample);

// The time of a sample.
struct MP4SampleTime {
    uint64_t decodeTime = 0;
    uint64_t compositionTime = 0;
    uint32_t duration = 0;
};
enum class MP4Direction { Forwards, Backwards };

// ---- Data references, which count from 1

struct MP4DataReference {
    uint32_t type = 0;  // 'url ' or 'urn '
    uint32_t flags = 0;
    std::string location;
    std::string name;
};

// ---- Offered: Corvina does not call these ----

// For samples that are already in the file.
MP4Err MP4MediaAddSampleReferences(MP4MediaAtom& media, const MP4SampleBatch& batch, uint64_t offset);
MP4Err MP4MediaGetSampleCount(const MP4MediaAtom& media, uint32_t& count);
// Empty when there is none.
MP4Err MP4MediaGetDecoderConfigDescriptor(const MP4MediaAtom& media, uint32_t index, MP4Handle& descriptor);
MP4Err MP4MediaGetSampleAtTime(MP4MediaAtom& media, int64_t time, MP4Handle& data, MP4Sample& sample);
MP4Err MP4MediaTimeToSampleNumber(
    const MP4MediaAtom& media, int64_t time, uint32_t& number, MP4SampleTime* found = nullptr);
MP4Err MP4MediaSampleNumberToTime(const MP4MediaAtom& media, uint32_t number, MP4SampleTime& found);
// The start of the next or previous sample. With `orExact` it may begin at the time itself.
MP4Err MP4MediaGetAdjacentSampleTime(const MP4MediaAtom& media, int64_t time, MP4Direction direction, bool orExact,
    uint64_t& adjacentTime, uint32_t* duration = nullptr);
uint32_t MP4MediaGetDataReferenceCount(const MP4MediaAtom& media);
MP4Err MP4MediaGetDataReference(const MP4MediaAtom& media, uint32_t index, MP4DataReference& reference);
// Fails if one of the referenced files does not exist.
MP4Err MP4MediaCheckDataReferences(const MP4MediaAtom& media);
// Without a location, the samples are in the movie's file.
MP4Err MP4MediaAddDataReference(
    MP4MediaAtom& media, const std::string& location, const std::string& name, uint32_t& index);
