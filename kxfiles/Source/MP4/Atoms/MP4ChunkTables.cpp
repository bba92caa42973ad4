/*
 * Finds the chunk that holds a sample and the chunk's offset in the file, and adjusts offsets when
 * data move. A sample number goes through findChunk() to a chunk, and getOffset() turns that chunk
 * into an offset. To shift offsets, the entries of the sample-to-chunk table supply ranges of
 * chunks, and their descriptions and data references decide which ranges are affected.
 */
#include "kxfiles/Source/MP4/Atoms/MP4ChunkTables.h"

#include "kxfiles/Source/MP4/Atoms/MP4DataReferences.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleEntries.h"

// ---- Chunk offsets

void MP4ChunkOffsetAtom::codeFields(MP4Coder& coder)
{
    const uint32_t count = coder.count(m_offsets);
    if (m_isWide)
        return coder.table(m_offsets, count);
    // Narrowing loses nothing, since addOffset() and shiftOffsets() refuse larger offsets if the
    // table is not wide.
    std::vector<uint32_t> stored(m_offsets.begin(), m_offsets.end());
    coder.table(stored, count);
    if (coder.isReading())
        m_offsets.assign(stored.begin(), stored.end());
}

MP4Err MP4ChunkOffsetAtom::getOffset(uint32_t chunk, uint64_t& offset) const
{
    if (chunk == 0 || chunk > m_offsets.size())
        return MP4ErrBadArgument;
    offset = m_offsets[chunk - 1];
    return MP4ErrNone;
}

MP4Err MP4ChunkOffsetAtom::addOffset(uint64_t offset)
{
    if (!m_isWide && offset > UINT32_MAX)
        return MP4ErrSizeTooLarge;
    m_offsets.push_back(offset);
    return MP4ErrNone;
}

MP4Err MP4ChunkOffsetAtom::shiftOffsets(uint32_t first, uint32_t last, MP4OffsetShifts shifts)
{
    const uint32_t count = getEntryCount();
    if (first == 0 || first > count || last == 0 || last > count)
        return MP4ErrBadArgument;
    for (uint32_t chunk = first; chunk <= last; ++chunk) {
        uint64_t& offset = m_offsets[chunk - 1];
        // Finds the first range that ends behind the offset; the offset is inside unless it lies
        // before the start. With ranges [100, 200) and [300, 400), offset 200 reaches the second
        // one and stays unchanged.
        const auto shift = std::ranges::upper_bound(shifts, offset, {}, &MP4OffsetShift::max);
        if (shift == shifts.end() || offset < shift->min)
            continue;
        // A negative delta works through unsigned wrap-around: 500 plus uint64_t(-100) is 400.
        const uint64_t shifted = offset + uint64_t(shift->delta);
        if (!m_isWide && shifted > UINT32_MAX)
            return MP4ErrSizeTooLarge;
        offset = shifted;
    }
    return MP4ErrNone;
}

// ---- Sample to chunk

void MP4SampleToChunkAtom::codeFields(MP4Coder& coder)
{
    constexpr size_t kEntrySize = 12;
    const auto codeEntry = [&](Entry& entry) {
        coder.field(entry.firstChunk, "firstChunk");
        coder.field(entry.samplesPerChunk, "samplesPerChunk");
        coder.field(entry.sampleDescriptionIndex, "sampleDescriptionIndex");
    };
    const uint32_t count = coder.count(m_entries);
    if (!coder.isReading())
        return coder.list(m_entries, count, kEntrySize, codeEntry);

    // Entries are read into a separate list, so that each can be checked and passed through
    // addEntry(), which merges repeated values.
    std::vector<Entry> stored;
    coder.list(stored, count, kEntrySize, codeEntry);
    for (uint32_t lastChunk = 0; const auto& entry : stored) {
        // First chunks must ascend, because findChunk() subtracts neighbouring ones. Starting from
        // 0 also rejects a first chunk of 0.
        if (entry.firstChunk <= lastChunk)
            return coder.fail(MP4ErrMalformed);
        lastChunk = entry.firstChunk;
        addEntry(entry);
    }
}

void MP4SampleToChunkAtom::addEntry(const Entry& entry)
{
    // The first chunk is not compared, as the last entry already extends to later chunks: {1, 10,
    // 1} followed by {5, 10, 1} stays one entry.
    const bool isSame = !m_entries.empty() && m_entries.back().samplesPerChunk == entry.samplesPerChunk
        && m_entries.back().sampleDescriptionIndex == entry.sampleDescriptionIndex;
    if (!isSame)
        m_entries.push_back(entry);
}

MP4Err MP4SampleToChunkAtom::findChunk(uint32_t sample, Place& place) const
{
    place = {};
    if (sample == 0)
        return MP4ErrBadArgument;
    if (m_entries.empty())
        return MP4ErrNone;
    // Ascending lookups continue from the last entry; only an earlier sample starts over. Entries
    // are only appended, so the cached first sample stays correct.
    if (sample < m_cache.firstSample)
        m_cache = {};
    for (; m_cache.entry + 1 < m_entries.size(); ++m_cache.entry) {
        const auto& entry = m_entries[m_cache.entry];
        const uint64_t chunks = m_entries[m_cache.entry + 1].firstChunk - entry.firstChunk;
        // Calculated in 64 bits, since the product can exceed 32. With entries {1, 10, 1} and {3,
        // 5, 1}, the second one begins at sample 21.
        const uint64_t firstOfNext = m_cache.firstSample + chunks * entry.samplesPerChunk;
        if (sample < firstOfNext)
            break;
        m_cache.firstSample = firstOfNext;
    }
    const auto& entry = m_entries[m_cache.entry];
    // Earlier entries without samples are passed over by the loop, but the one reached here is
    // used as a divisor.
    if (entry.samplesPerChunk == 0)
        return MP4ErrMalformed;
    const auto firstSample = uint32_t(m_cache.firstSample);
    // In the example above, sample 27 gives (27 - 21) / 5 = 1, thus chunk 4, which begins at
    // sample 26. The last entry has no upper limit here; getOffset() rejects chunks beyond its
    // table.
    const uint32_t chunk = (sample - firstSample) / entry.samplesPerChunk;
    place = {entry.firstChunk + chunk, entry.sampleDescriptionIndex, firstSample + chunk * entry.samplesPerChunk};
    return MP4ErrNone;
}

MP4Err MP4SampleToChunkAtom::shiftSelfContainedChunkOffsets(MP4OffsetShifts shifts,
    const MP4SampleDescriptionAtom& descriptions, const MP4DataReferenceAtom& references,
    MP4ChunkOffsetAtom& offsets) const
{
    for (size_t i = 0; i < m_entries.size(); ++i) {
        const auto* description = descriptions.getEntry(m_entries[i].sampleDescriptionIndex);
        const auto* reference = description ? references.getEntry(description->dataReferenceIndex) : nullptr;
        if (!reference)
            return MP4ErrBadArgument;
        // An entry ends before the next one begins, and the last one extends to the final chunk.
        // The ranges do not overlap, so no chunk is shifted twice.
        const uint32_t last = i + 1 < m_entries.size() ? m_entries[i + 1].firstChunk - 1 : offsets.getEntryCount();
        if (reference->isSelfContained())
            if (const MP4Err error = offsets.shiftOffsets(m_entries[i].firstChunk, last, shifts))
                return error;
    }
    return MP4ErrNone;
}
