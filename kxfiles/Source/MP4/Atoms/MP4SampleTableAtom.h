// The tables that describe the samples of a media.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4ChunkTables.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleEntries.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleProperties.h"
#include "kxfiles/Source/MP4/Atoms/MP4TimeTables.h"

// New samples, which are stored together. A list with a single item applies it to all samples.
struct MP4SampleBatch {
    uint32_t count = 0;
    std::span<const uint32_t> durations;  // one for all, or one for each
    std::span<const uint32_t> sizes;      // one for all, or one for each
    // The sample entry for decoding this batch and all later ones, in the form of the file. Required for the first
    // batch.
    std::span<const uint8_t> description = {};
    // One for all, or one for each. Empty: samples are presented in the order of decoding.
    std::optional<std::span<const uint32_t>> decodingOffsets = {};
    // Positions in the batch, counted from 1. Empty: decoding can start at every sample.
    std::optional<std::span<const uint32_t>> syncSamples = {};
    std::optional<std::span<const uint8_t>> paddingBits = {};  // one for all, one for each, or none
};

class MP4SampleTableAtom final : public MP4ContainerAtom {
public:
    MP4SampleTableAtom() : MP4ContainerAtom(bytes::fourCC("stbl"), "sample table") {}

    // Null if the file does not contain them.
    MP4TimeToSampleAtom* timeToSampleAtom = nullptr;
    MP4DecodingOffsetAtom* decodingOffsetAtom = nullptr;
    MP4SyncSampleAtom* syncSampleAtom = nullptr;
    MP4SampleDescriptionAtom* sampleDescriptionAtom = nullptr;
    MP4SampleSizeAtom* sampleSizeAtom = nullptr;
    MP4SampleToChunkAtom* sampleToChunkAtom = nullptr;
    MP4ChunkOffsetAtom* chunkOffsetAtom = nullptr;
    MP4ShadowSyncAtom* shadowSyncAtom = nullptr;
    MP4DegradationPriorityAtom* degradationPriorityAtom = nullptr;
    MP4PaddingBitsAtom* paddingBitsAtom = nullptr;

    // Whether the five mandatory tables exist.
    bool hasRequiredTables() const
    {
        return timeToSampleAtom && sampleDescriptionAtom && sampleSizeAtom && sampleToChunkAtom && chunkOffsetAtom;
    }
    MP4Err createDefaultChildren();

    // Also makes the entry the current one.
    MP4Err addSampleDescription(std::unique_ptr<MP4SampleEntryAtom> entry);
    MP4Err selectSampleDescription(uint32_t index);
    MP4Err getCurrentDataReferenceIndex(uint32_t& index) const;

    // Adds the samples as one chunk at that offset, with the current sample description. On failure, some of the tables
    // may already contain them.
    MP4Err addSamples(const MP4SampleBatch& batch, uint64_t offset);

    // ---- Offered: Corvina does not call these ----

    uint32_t getCurrentSampleDescriptionIndex() const { return m_currentDescriptionIndex; }

private:
    MP4Err adopt(MP4Atom& child) override;
    MP4Err addPaddingBits(const MP4SampleBatch& batch);

    uint32_t m_currentDescriptionIndex = 0;
};
