// Properties of each sample: size, whether decoding can start at it, and padding. Samples count from 1.
#pragma once

#include <optional>

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

// 'stsz', or 'stz2' with sizes of 4, 8 or 16 bits. While all samples have one size, there is no table.
class MP4SampleSizeAtom final : public MP4FullAtom {
public:
    MP4SampleSizeAtom() : MP4FullAtom(bytes::fourCC("stsz"), "sample size") {}

    uint32_t sampleCount = 0;
    uint32_t sampleSize = 0;           // that of every sample; 0: each has its own
    std::vector<uint32_t> entrySizes;  // these

    MP4Err getSampleSize(uint32_t sample, uint32_t& size) const;
    // The offset from the start of another sample, the first of the chunk.
    MP4Err getSampleSizeAndOffset(uint32_t sample, uint32_t firstInChunk, uint32_t& size, uint64_t& offset) const;
    // One size for all the new samples, or one for each.
    MP4Err addSizes(uint32_t count, std::span<const uint32_t> sizes);
    // Returns false if the file declares more samples than it can contain; no table may then be allocated for them.
    bool canGrow() const { return m_canGrow; }
    // How many bits a size has in the file. They must suffice for all sizes.
    void setFieldSize(uint32_t bits);

private:
    void prepare() override;
    void codeFields(MP4Coder& coder) override;
    void codeCompactSizes(MP4Coder& coder, uint32_t count);

    uint32_t m_fieldSize = 32;
    bool m_canGrow = true;
    // The last offset that was asked for, so that reading a long chunk does not add up all its sizes each time.
    struct Cache {
        uint32_t firstInChunk = 0;
        uint32_t sample = 0;
        uint64_t offset = 0;
    };
    mutable Cache m_cache;
};

// The samples with which decoding can begin. A media without this atom has only such samples.
class MP4SyncSampleAtom final : public MP4FullAtom {
public:
    MP4SyncSampleAtom() : MP4FullAtom(bytes::fourCC("stss"), "sync sample") {}

    std::vector<uint32_t> sampleNumbers;  // ascending

    bool isSyncSample(uint32_t sample) const;
    // The positions count from 1 in a batch of new samples. Before the first batch, all samples were sync samples.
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

// How many bits at the end of each sample mean nothing.
class MP4PaddingBitsAtom final : public MP4FullAtom {
public:
    MP4PaddingBitsAtom() : MP4FullAtom(bytes::fourCC("padb"), "padding bits") {}

    std::vector<uint8_t> paddingValues;  // 0 to 7

    MP4Err getPaddingBits(uint32_t sample, uint8_t& bits) const;
    // One value for all the new samples, one for each, or none for 0.
    MP4Err addPaddingBits(uint32_t count, std::span<const uint8_t> values);

private:
    void codeFields(MP4Coder& coder) override;
};
