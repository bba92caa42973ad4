// All tables about the samples of a media.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4ChunkTables.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleEntries.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleProperties.h"
#include "kxfiles/Source/MP4/Atoms/MP4TimeTables.h"

// New samples, which lie together. Where a list may have one item, that is for all the samples.
struct MP4SampleBatch {
    uint32_t count = 0;
    std::span<const uint32_t> durations;  // one, or one for each
    std::span<const uint32_t> sizes;      // one, or one for each
    // A sample entry as a file has it. The samples from this batch on are decoded so; the first batch needs it.
    std::span<const uint8_t> description = {};
    // One, or one for each. Without them samples are shown as they are decoded.
    std::optional<std::span<const uint32_t>> decodingOffsets = {};
    // Positions in the batch, from 1 on. Without this list decoding can begin with every sample.
    std::optional<std::span<const uint32_t>> syncSamples = {};
    std::optional<std::span<const uint8_t>> paddingBits = {};  // one, one for each, or none
};

class MP4SampleTableAtom final : public MP4ContainerAtom {
public:
    MP4SampleTableAtom() : MP4ContainerAtom(bytes::fourCC("stbl"), "sample table") {}

    // Each is null when the file has none.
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

    // The five tables that every media has.
    bool hasRequiredTables() const
    {
        return timeToSampleAtom && sampleDescriptionAtom && sampleSizeAtom && sampleToChunkAtom && chunkOffsetAtom;
    }
    MP4Err createDefaultChildren();

    // The entry becomes the current one.
    MP4Err addSampleDescription(std::unique_ptr<MP4SampleEntryAtom> entry);
    MP4Err selectSampleDescription(uint32_t index);
    uint32_t getCurrentSampleDescriptionIndex() const { return m_currentDescriptionIndex; }
    MP4Err getCurrentDataReferenceIndex(uint32_t& index) const;

    // Adds the samples as one chunk at that offset, decoded as the current description says. When it fails, the tables
    // that come before the failure have grown.
    MP4Err addSamples(const MP4SampleBatch& batch, uint64_t offset);

private:
    MP4Err adopt(MP4Atom& child) override;
    MP4Err addPaddingBits(const MP4SampleBatch& batch);

    uint32_t m_currentDescriptionIndex = 0;
};
