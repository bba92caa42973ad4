/*
 * Ties the tables of a media together and keeps them in step while samples are added. adopt()
 * sorts child atoms into typed pointers, which the other methods test before use. addSamples()
 * turns one batch into one chunk: it extends the time, sync and padding tables first, then the
 * sizes, and last the chunk tables. The sample count in the size table tells where a batch starts,
 * so it may change only after the steps that depend on it.
 */
#include "kxfiles/Source/MP4/Atoms/MP4SampleTableAtom.h"

using bytes::fourCC;

MP4Err MP4SampleTableAtom::adopt(MP4Atom& child)
{
    // The two forms of the size table share a pointer, as do the two of the chunk offsets. Other
    // types are accepted without one.
    switch (child.type) {
    case fourCC("stts"): return place(timeToSampleAtom, child);
    case fourCC("ctts"): return place(decodingOffsetAtom, child);
    case fourCC("stss"): return place(syncSampleAtom, child);
    case fourCC("stsd"): return place(sampleDescriptionAtom, child);
    case fourCC("stsz"):
    case fourCC("stz2"): return place(sampleSizeAtom, child);
    case fourCC("stsc"): return place(sampleToChunkAtom, child);
    case fourCC("stco"):
    case fourCC("co64"): return place(chunkOffsetAtom, child);
    case fourCC("stsh"): return place(shadowSyncAtom, child);
    case fourCC("stdp"): return place(degradationPriorityAtom, child);
    case fourCC("padb"): return place(paddingBitsAtom, child);
    default: return MP4ErrNone;
    }
}

MP4Err MP4SampleTableAtom::createDefaultChildren()
{
    // These are the tables that hasRequiredTables() demands. Those for offsets, sync samples and
    // padding are added once a batch needs them.
    for (const uint32_t type : {fourCC("stts"), fourCC("stsd"), fourCC("stsz"), fourCC("stsc"), fourCC("stco")})
        if (const MP4Err error = addAtom(MP4CreateAtom(type)))
            return error;
    return MP4ErrNone;
}

// ---- Sample descriptions

MP4Err MP4SampleTableAtom::addSampleDescription(std::unique_ptr<MP4SampleEntryAtom> entry)
{
    if (!sampleDescriptionAtom)
        return MP4ErrNotFound;
    sampleDescriptionAtom->addEntry(std::move(entry));
    // Entries count from 1, so the new count is also the index of the entry just added.
    m_currentDescriptionIndex = sampleDescriptionAtom->getEntryCount();
    return MP4ErrNone;
}

MP4Err MP4SampleTableAtom::selectSampleDescription(uint32_t index)
{
    m_currentDescriptionIndex = index;
    return sampleDescriptionAtom && sampleDescriptionAtom->getEntry(index) ? MP4ErrNone : MP4ErrBadArgument;
}

MP4Err MP4SampleTableAtom::getCurrentDataReferenceIndex(uint32_t& index) const
{
    // The index is 0 until an entry is added or selected, and no entry has that index.
    const auto* entry = sampleDescriptionAtom ? sampleDescriptionAtom->getEntry(m_currentDescriptionIndex) : nullptr;
    index = entry ? entry->dataReferenceIndex : 0;
    return entry ? MP4ErrNone : MP4ErrNotFound;
}

// ---- Samples

MP4Err MP4SampleTableAtom::addSamples(const MP4SampleBatch& batch, uint64_t offset)
{
    if (!hasRequiredTables())
        return MP4ErrNotFound;
    // A declared count that the file cannot contain must not reach addSizes(), which might
    // allocate a table for all those samples.
    if (!sampleSizeAtom->canGrow())
        return MP4ErrMalformed;
    if (batch.decodingOffsets)
        require(decodingOffsetAtom);
    // If every sample of the batch is a sync sample, no table is needed, as its absence means just
    // that. An existing table still gets the positions below.
    if (batch.syncSamples && batch.syncSamples->size() != batch.count)
        require(syncSampleAtom);
    // Taken before addSizes() raises the count.
    const uint32_t firstSample = sampleSizeAtom->sampleCount + 1;
    if (const MP4Err error = timeToSampleAtom->addDurations(batch.count, batch.durations))
        return error;
    if (batch.decodingOffsets)
        if (const MP4Err error =
                decodingOffsetAtom->addDecodingOffsets(firstSample, batch.count, batch.decodingOffsets))
            return error;
    if (batch.syncSamples && syncSampleAtom)
        if (const MP4Err error = syncSampleAtom->addSyncSamples(firstSample, batch.count, *batch.syncSamples))
            return error;
    if (sampleDescriptionAtom->getEntryCount() == 0)
        return MP4ErrNotFound;
    // Must precede addSizes(), because it takes sampleCount as the number of earlier samples.
    if (const MP4Err error = addPaddingBits(batch))
        return error;
    if (const MP4Err error = sampleSizeAtom->addSizes(batch.count, batch.sizes))
        return error;
    if (const MP4Err error = chunkOffsetAtom->addOffset(offset))
        return error;
    // The chunk was just added, so the number of offsets is its own number, counted from 1.
    sampleToChunkAtom->addEntry({chunkOffsetAtom->getEntryCount(), batch.count, m_currentDescriptionIndex});
    return MP4ErrNone;
}

MP4Err MP4SampleTableAtom::addPaddingBits(const MP4SampleBatch& batch)
{
    // A new table first gets zeros for all earlier samples: after 20 samples, the first value of
    // the batch belongs to sample 21.
    if (batch.paddingBits && !paddingBitsAtom)
        if (const MP4Err error = require(paddingBitsAtom).addPaddingBits(sampleSizeAtom->sampleCount, {}))
            return error;
    // Once the table exists, a batch without padding adds zeros, so that positions keep matching
    // sample numbers.
    return paddingBitsAtom
        ? paddingBitsAtom->addPaddingBits(batch.count, batch.paddingBits.value_or(std::span<const uint8_t>()))
        : MP4ErrNone;
}
