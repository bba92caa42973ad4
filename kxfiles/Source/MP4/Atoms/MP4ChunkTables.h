// Location of the samples: they are stored in chunks, each of which has an offset in the file. Samples, chunks and
// sample descriptions count from 1.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

class MP4DataReferenceAtom;
class MP4SampleDescriptionAtom;

// Offsets within [min, max) are increased by delta.
struct MP4OffsetShift {
    uint64_t min = 0;
    uint64_t max = 0;
    int64_t delta = 0;
};
// Several ranges, sorted and without overlap.
using MP4OffsetShifts = std::span<const MP4OffsetShift>;

// 'stco', or 'co64' with 64-bit offsets.
class MP4ChunkOffsetAtom : public MP4FullAtom {
public:
    uint32_t getEntryCount() const { return uint32_t(m_offsets.size()); }
    MP4Err getOffset(uint32_t chunk, uint64_t& offset) const;
    // Refuses an offset that is too large for the file.
    MP4Err addOffset(uint64_t offset);
    // Shifts the offsets of the chunks from `first` to `last`.
    MP4Err shiftOffsets(uint32_t first, uint32_t last, MP4OffsetShifts shifts);

    MP4ChunkOffsetAtom() : MP4ChunkOffsetAtom(bytes::fourCC("stco"), "chunk offset", false) {}

protected:
    MP4ChunkOffsetAtom(uint32_t atomType, const char* atomName, bool isWide)
        : MP4FullAtom(atomType, atomName), m_isWide(isWide)
    {
    }

private:
    void codeFields(MP4Coder& coder) override;

    const bool m_isWide;
    std::vector<uint64_t> m_offsets;
};

class MP4ChunkLargeOffsetAtom final : public MP4ChunkOffsetAtom {
public:
    MP4ChunkLargeOffsetAtom() : MP4ChunkOffsetAtom(bytes::fourCC("co64"), "chunk large offset", true) {}
};

class MP4SampleToChunkAtom final : public MP4FullAtom {
public:
    // Applies to all chunks from its first one up to the first chunk of the next entry.
    struct Entry {
        uint32_t firstChunk = 0;
        uint32_t samplesPerChunk = 0;
        uint32_t sampleDescriptionIndex = 0;
        friend bool operator==(const Entry&, const Entry&) = default;
    };

    struct Place {
        uint32_t chunk = 0;
        uint32_t sampleDescriptionIndex = 0;
        uint32_t firstSample = 0;  // of the chunk
    };

    MP4SampleToChunkAtom() : MP4FullAtom(bytes::fourCC("stsc"), "sample to chunk") {}

    const std::vector<Entry>& entries() const { return m_entries; }
    // Returns chunk 0 if the table is empty.
    MP4Err findChunk(uint32_t sample, Place& place) const;
    // Adds nothing if the last entry already has these values.
    void addEntry(const Entry& entry);
    // Shifts the offsets of the chunks that lie in the movie's own file.
    MP4Err shiftSelfContainedChunkOffsets(MP4OffsetShifts shifts, const MP4SampleDescriptionAtom& descriptions,
        const MP4DataReferenceAtom& references, MP4ChunkOffsetAtom& offsets) const;

private:
    void codeFields(MP4Coder& coder) override;

    std::vector<Entry> m_entries;
    struct Cache {
        size_t entry = 0;
        uint64_t firstSample = 1;
    };
    mutable Cache m_cache;  // the position of the last lookup
};
