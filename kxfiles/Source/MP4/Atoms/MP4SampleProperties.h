// Properties of each sample: size, whether decoding can start at it, and padding. Samples count from 1.
#pragma once

#include <optional>

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

// 'stsz', or 'stz2' with sizes of 4, 8 or 16 bits. There is no table if all samples have the same size.
class MP4SampleSizeAtom final : public MP4FullAtom {
public:
    MP4SampleSizeAtom() : MP4FullAtom(bytes::fourCC("stsz"), "sample size") {}

    uint32_t sampleCount = 0;
    uint32_t sampleSize = 0;           // the size of all samples; 0 if they differ
    std::vector<uint32_t> entrySizes;  // the size of each sample, if they differ

    MP4Err getSampleSize(uint32_t sample, uint32_t& size) const;
    // `offset` is relative to the first sample of the chunk.
    MP4Err getSampleSizeAndOffset(uint32_t sample, uint32_t firstInChunk, uint32_t& size, uint64_t& offset) const;
    // Pass a single size for all new samples, or one for each.
    MP4Err addSizes(uint32_t count, std::span<const uint32_t> sizes);
    // Returns false if the file declares more samples than it can contain; no table may then be allocated for them.
    bool canGrow() const { return m_canGrow; }

    // ---- Offered: Corvina does not call these ----

    // The number of bits for each size in the file, which must suffice for all sizes.
    void setFieldSize(uint32_t bits);

private:
    void prepare() override;
    void codeFields(MP4Coder& coder) override;
    void codeCompactSizes(MP4Coder& coder, uint32_t count);

    uint32_t m_fieldSize = 32;
    bool m_canGrow = true;
    // The last requested offset: avoids adding up all sizes again for each sample of a long chunk.
    struct Cache {
        uint32_t firstInChunk = 0;
        uint32_t sample = 0;
        uint64_t offset = 0;
    };
    mutable Cache m_cache;
};

// The samples at which decoding can start. Without this atom, it can start at every sample.
class MP4SyncSampleAtom final : public MP4FullAtom {
public:
    MP4SyncSampleAtom() : MP4FullAtom(bytes::fourCC("stss"), "sync sample") {}

    std::vector<uint32_t> sampleNumbers;  // ascending

    bool isSyncSample(uint32_t sample) const;
    // Positions count from 1 within a batch of new samples. All samples before the first such batch are sync samples.
    MP4Err addSyncSamples(uint32_t firstSample, uint32_t count, std::span<const uint32_t> positions);

private:
    void codeFields(MP4Coder& coder) override;

    bool m_earlierSamplesListed = false;
};

class MP4ShadowSyncAtom final : public MP4FullAtom {
public:
    struct Entry {
        uint32_t shadowedSampleNumber = 0;
        uint32_t syncSampleNumber = 0;
    };

    MP4ShadowSyncAtom() : MP4FullAtom(bytes::fourCC("stsh"), "shadow sync") {}

    std::vector<Entry> entries;

private:
    void codeFields(MP4Coder& coder) override;
};

// The number of unused bits at the end of each sample.
class MP4PaddingBitsAtom final : public MP4FullAtom {
public:
    MP4PaddingBitsAtom() : MP4FullAtom(bytes::fourCC("padb"), "padding bits") {}

    std::vector<uint8_t> paddingValues;  // 0 to 7

    MP4Err getPaddingBits(uint32_t sample, uint8_t& bits) const;
    // Pass a single value for all new samples, one for each, or none for 0.
    MP4Err addPaddingBits(uint32_t count, std::span<const uint8_t> values);

private:
    void codeFields(MP4Coder& coder) override;
};
