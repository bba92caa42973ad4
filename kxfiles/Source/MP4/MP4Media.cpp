/*
 * Answers questions about one media by walking its atoms, and hands new samples on to the media
 * atom. Small helpers find the sample table, a sample entry or the place of a time, and the public
 * functions build on them. To read a sample, its record is first gathered from the sample tables,
 * then the data reference of its description is opened and the range checked, and only then are
 * the bytes read through the data handler. Results go into reference parameters, so callers must
 * check the returned error before using them.
 */
#include "kxfiles/Source/MP4/MP4Media.h"

#include "kxfiles/Source/MP4/MP4Movie.h"

using bytes::fourCC;

namespace {

// Null if either the media information or its sample table is missing, so callers need only one
// test.
const MP4SampleTableAtom* sampleTableOf(const MP4MediaAtom& media)
{
    return media.mediaInformation ? media.mediaInformation->sampleTable : nullptr;
}

// MP4ErrNotFound means that there is no description table, MP4ErrBadArgument that the table has no
// entry for this index. After success `entry` and the media information are not null.
MP4Err findEntry(const MP4MediaAtom& media, uint32_t index, MP4SampleEntryAtom*& entry)
{
    const auto* table = sampleTableOf(media);
    if (!table || !table->sampleDescriptionAtom)
        return MP4ErrNotFound;
    entry = table->sampleDescriptionAtom->getEntry(index);
    return entry ? MP4ErrNone : MP4ErrBadArgument;
}

// Success proves that the sample table and its time table exist, so callers may use both without
// testing them again.
MP4Err locateTime(const MP4MediaAtom& media, int64_t time, MP4TimeToSampleAtom::Place& place)
{
    const auto* table = sampleTableOf(media);
    if (!table || !table->timeToSampleAtom)
        return MP4ErrNotFound;
    place = table->timeToSampleAtom->findSampleAtTime(time);
    return MP4ErrNone;
}

// Without the table, or without a value for the sample, the offset is 0: the sample is presented
// when it is decoded.
uint32_t compositionOffsetOf(const MP4SampleTableAtom& table, uint32_t sample)
{
    return table.decodingOffsetAtom ? table.decodingOffsetAtom->getDecodingOffset(sample).value_or(0) : 0;
}

// Opens the file that contains the sample.
MP4Err openDataOf(MP4MediaAtom& media, const MP4Sample& sample)
{
    MP4SampleEntryAtom* entry = nullptr;
    if (const MP4Err error = findEntry(media, sample.sampleDescriptionIndex, entry))
        return error;
    // Must come before the data handler is used, as samples may lie in different files depending
    // on their description.
    if (const MP4Err error = media.mediaInformation->openDataReference(entry->dataReferenceIndex))
        return error;
    const uint64_t available = media.mediaInformation->dataHandler->size();
    // Comparing the size first keeps the subtraction from wrapping, and no sum is formed that
    // could overflow. With 100 bytes available, a sample of 30 bytes at offset 80 fails because 80
    // > 70.
    return sample.size <= available && sample.offset <= available - sample.size ? MP4ErrNone : MP4ErrBadArgument;
}

// Call it after openDataOf succeeded and with a buffer of at least `sample.size` bytes, as first()
// has that as its precondition. An empty sample succeeds without a read.
MP4Err readData(const MP4MediaAtom& media, const MP4Sample& sample, std::span<uint8_t> buffer)
{
    return sample.size == 0 ? MP4ErrNone
                            : media.mediaInformation->dataHandler->read(sample.offset, buffer.first(sample.size));
}

}  // namespace

// ---- Writing

MP4Err MP4MediaAddSamples(MP4MediaAtom& media, const MP4SampleBatch& batch, std::span<const uint8_t> data)
{
    return media.addSamples(batch, data);
}

MP4Err MP4MediaAddSampleReferences(MP4MediaAtom& media, const MP4SampleBatch& batch, uint64_t offset)
{
    return media.addSampleReferences(batch, offset);
}

MP4Err MP4MediaEndEdits(MP4MediaAtom& media) { return media.updateDuration(); }

// ---- The media as a whole

MP4Err MP4MediaGetTimeScale(const MP4MediaAtom& media, uint32_t& timeScale)
{
    timeScale = media.mediaHeader ? media.mediaHeader->timeScale : 0;
    return media.mediaHeader ? MP4ErrNone : MP4ErrNotFound;
}

MP4Err MP4MediaGetDuration(MP4MediaAtom& media, uint64_t& duration)
{
    // The duration is recomputed on each call, which is why the media is not const here. The
    // header is read only if that succeeded; otherwise the result is 0.
    const MP4Err error = media.updateDuration();
    duration = error == MP4ErrNone ? media.mediaHeader->duration : 0;
    return error;
}

MP4Err MP4MediaGetDecodeDuration(const MP4MediaAtom& media, uint32_t& duration)
{
    return media.mediaInformation ? media.mediaInformation->getDuration(duration) : MP4ErrNotFound;
}

MP4Err MP4MediaGetSampleCount(const MP4MediaAtom& media, uint32_t& count)
{
    // Takes the count from the size table. `count` stays as it was if that table is missing.
    const auto* table = sampleTableOf(media);
    if (!table || !table->sampleSizeAtom)
        return MP4ErrNotFound;
    count = table->sampleSizeAtom->sampleCount;
    return MP4ErrNone;
}

MP4Err MP4MediaGetHandlerDescription(const MP4MediaAtom& media, uint32_t& handlerType, std::string* name)
{
    if (!media.handlerReference)
        return MP4ErrNotFound;
    handlerType = media.handlerReference->handlerType;
    if (name)
        *name = media.handlerReference->name;
    return MP4ErrNone;
}

// ---- Sample descriptions

MP4Err MP4MediaGetSampleDescription(
    const MP4MediaAtom& media, uint32_t index, MP4Handle& description, uint32_t* dataReferenceIndex)
{
    MP4SampleEntryAtom* entry = nullptr;
    if (const MP4Err error = findEntry(media, index, entry))
        return error;
    // Set before the entry is serialised, so the caller has it even if serialising fails.
    if (dataReferenceIndex)
        *dataReferenceIndex = entry->dataReferenceIndex;
    return entry->serialise(description);
}

MP4Err MP4MediaGetSampleDescriptionESD(const MP4MediaAtom& media, uint32_t index, MP4Handle& description)
{
    MP4SampleEntryAtom* entry = nullptr;
    if (const MP4Err error = findEntry(media, index, entry))
        return error;
    return entry->ESDAtom() ? entry->ESDAtom()->serialise(description) : MP4ErrNotFound;
}

MP4Err MP4MediaGetESDescriptor(const MP4MediaAtom& media, uint32_t index, MP4ES_Descriptor*& descriptor)
{
    MP4SampleEntryAtom* entry = nullptr;
    if (const MP4Err error = findEntry(media, index, entry))
        return error;
    // An entry without an ESDAtom and one whose atom has no descriptor are treated alike: null and
    // MP4ErrNotFound. If the entry itself is not found, `descriptor` is not touched.
    descriptor = entry->ESDAtom() ? entry->ESDAtom()->ESDescriptor() : nullptr;
    return descriptor ? MP4ErrNone : MP4ErrNotFound;
}

MP4Err MP4MediaGetDecoderConfigDescriptor(const MP4MediaAtom& media, uint32_t index, MP4Handle& descriptor)
{
    MP4ES_Descriptor* stream = nullptr;
    // Cleared first, so that old bytes are not taken for a result when the lookup fails. A stream
    // without a decoder configuration is a success with an empty handle.
    descriptor.clear();
    if (const MP4Err error = MP4MediaGetESDescriptor(media, index, stream))
        return error;
    return stream->decoderConfig ? stream->decoderConfig->serialise(descriptor) : MP4ErrNone;
}

MP4Err MP4MediaGetDecoderConfig(const MP4MediaAtom& media, uint32_t index, MP4DecoderSettings& settings)
{
    MP4ES_Descriptor* stream = nullptr;
    if (const MP4Err error = MP4MediaGetESDescriptor(media, index, stream))
        return error;
    // Not an error: the caller's settings stay as they are, so defaults can be filled in before
    // the call.
    if (!stream->decoderConfig)
        return MP4ErrNone;
    const auto& config = *stream->decoderConfig;
    // Replaces all the numbers but moves the old decoderSpecificInfo back in, so those bytes
    // survive unless the next step finds new ones.
    settings = {config.objectTypeIndication, config.streamType, config.upstream, config.bufferSizeDB, config.maxBitrate,
        config.avgBitrate, std::move(settings.decoderSpecificInfo)};
    // The cast gives null both for a missing descriptor and for one of another class. In either
    // case the previous bytes are kept.
    if (const auto* info = dynamic_cast<const MP4DefaultDescriptor*>(config.decoderSpecificInfo.get()))
        settings.decoderSpecificInfo = info->data;
    return MP4ErrNone;
}

// Works in two steps: the time table turns the time into a sample number, and the chunk table
// turns that number into a place, which carries the description index.
MP4Err MP4MediaGetSampleDescriptionIndexAtTime(const MP4MediaAtom& media, int64_t time, uint32_t& index)
{
    MP4TimeToSampleAtom::Place inTime;
    MP4SampleToChunkAtom::Place inChunk;
    if (const MP4Err error = locateTime(media, time, inTime))
        return error;
    const auto* table = sampleTableOf(media);
    if (!table->sampleSizeAtom || !table->sampleToChunkAtom)
        return MP4ErrNotFound;
    const MP4Err error = table->sampleToChunkAtom->findChunk(inTime.sample, inChunk);
    // Written even if findChunk fails, so it has a meaning only together with MP4ErrNone.
    index = inChunk.sampleDescriptionIndex;
    return error;
}

// ---- Samples

MP4Err MP4MediaGetSampleReference(const MP4MediaAtom& media, uint32_t number, MP4Sample& sample)
{
    // Removes what an earlier use left behind. This matters for the flags, which are only added to
    // below. After an error the record may be partly filled.
    sample = {};
    const auto* table = sampleTableOf(media);
    if (!table || !table->hasRequiredTables())
        return MP4ErrNotFound;
    MP4SampleToChunkAtom::Place place;
    uint64_t offsetOfChunk = 0, offsetInChunk = 0;
    // Comes first because its place supplies the first sample of the chunk, needed for the offset
    // within the chunk, and the chunk number, needed for the offset of the chunk.
    if (const MP4Err error = table->sampleToChunkAtom->findChunk(number, place))
        return error;
    if (const MP4Err error =
            table->sampleSizeAtom->getSampleSizeAndOffset(number, place.firstSample, sample.size, offsetInChunk))
        return error;
    if (const MP4Err error = table->chunkOffsetAtom->getOffset(place.chunk, offsetOfChunk))
        return error;
    table->timeToSampleAtom->getDecodeTime(number, sample.decodeTime, sample.duration);
    // For example, a chunk at 1000 with 30 bytes before the sample gives 1030.
    sample.offset = offsetOfChunk + offsetInChunk;
    sample.sampleDescriptionIndex = place.sampleDescriptionIndex;
    sample.compositionOffset = compositionOffsetOf(*table, number);
    // Tells that the movie has such a table, not that this sample's offset differs from 0.
    if (table->decodingOffsetAtom)
        sample.flags |= MP4Sample::kHasCompositionOffset;
    // Without a sync table every sample is a sync sample, so the flag stays clear.
    if (table->syncSampleAtom && !table->syncSampleAtom->isSyncSample(number))
        sample.flags |= MP4Sample::kIsNoSyncSample;
    // Without the table, `paddingBits` keeps the default value of MP4Sample.
    return table->paddingBitsAtom ? table->paddingBitsAtom->getPaddingBits(number, sample.paddingBits) : MP4ErrNone;
}

MP4Err MP4MediaGetSample(MP4MediaAtom& media, uint32_t number, std::span<uint8_t> buffer, MP4Sample& sample)
{
    if (const MP4Err error = MP4MediaGetSampleReference(media, number, sample))
        return error;
    if (const MP4Err error = openDataOf(media, sample))
        return error;
    // The buffer may be larger than the sample; only its first `sample.size` bytes are written. If
    // it is too small, `sample` is already filled in, so the caller can learn the size and try
    // again.
    return sample.size <= buffer.size() ? readData(media, sample, buffer) : MP4ErrBadArgument;
}

MP4Err MP4MediaGetSample(MP4MediaAtom& media, uint32_t number, MP4Handle& data, MP4Sample& sample)
{
    if (const MP4Err error = MP4MediaGetSampleReference(media, number, sample))
        return error;
    if (const MP4Err error = openDataOf(media, sample))
        return error;
    // Resized only after openDataOf has compared the size with the available data, so a wrong size
    // in the tables cannot cause a huge allocation.
    data.resize(sample.size);
    return readData(media, sample, data);
}

MP4Err MP4MediaGetSampleAtTime(MP4MediaAtom& media, int64_t time, MP4Handle& data, MP4Sample& sample)
{
    MP4TimeToSampleAtom::Place place;
    if (const MP4Err error = locateTime(media, time, place))
        return error;
    const MP4Err error = MP4MediaGetSample(media, place.sample, data, sample);
    // Must follow MP4MediaGetSample, which resets the whole record.
    sample.decodeTime = place.decodeTime();
    return error;
}

MP4Err MP4MediaTimeToSampleNumber(const MP4MediaAtom& media, int64_t time, uint32_t& number, MP4SampleTime* found)
{
    MP4TimeToSampleAtom::Place place;
    if (const MP4Err error = locateTime(media, time, place))
        return error;
    number = place.sample;
    // The composition time is the decoding time plus the offset: 2000 and 512 give 2512. The
    // sample table is not null here because locateTime succeeded.
    if (found)
        *found = {place.decodeTime(), place.decodeTime() + compositionOffsetOf(*sampleTableOf(media), place.sample),
            place.duration};
    return MP4ErrNone;
}

MP4Err MP4MediaSampleNumberToTime(const MP4MediaAtom& media, uint32_t number, MP4SampleTime& found)
{
    const auto* table = sampleTableOf(media);
    // Samples count from 1, so 0 is refused before the tables are looked at.
    if (number == 0)
        return MP4ErrBadArgument;
    if (!table || !table->timeToSampleAtom)
        return MP4ErrNotFound;
    table->timeToSampleAtom->getDecodeTime(number, found.decodeTime, found.duration);
    found.compositionTime = found.decodeTime + compositionOffsetOf(*table, number);
    return MP4ErrNone;
}

MP4Err MP4MediaGetAdjacentSampleTime(const MP4MediaAtom& media, int64_t time, MP4Direction direction, bool orExact,
    uint64_t& adjacentTime, uint32_t* duration)
{
    MP4TimeToSampleAtom::Place place;
    if (const MP4Err error = locateTime(media, time, place))
        return error;
    // `exact` is kNoTime if no sample starts at the time itself. With samples starting at 0, 1000
    // and 2000 and a time of 1000, `orExact` gives 1000 in both directions; without it the result
    // is 2000 forwards and 0 backwards.
    const bool isExact = orExact && place.exact != MP4TimeToSampleAtom::kNoTime;
    adjacentTime = isExact ? place.exact : direction == MP4Direction::Forwards ? place.next : place.previous;
    // The duration belongs to the sample found at `time`, not to the adjacent one.
    if (duration)
        *duration = place.duration;
    return MP4ErrNone;
}

// ---- Data references

uint32_t MP4MediaGetDataReferenceCount(const MP4MediaAtom& media)
{
    // A missing atom counts as 0 references, which lets callers do without null tests of their
    // own.
    const auto* references = media.mediaInformation ? media.mediaInformation->dataReference() : nullptr;
    return references ? references->getEntryCount() : 0;
}

MP4Err MP4MediaGetDataReference(const MP4MediaAtom& media, uint32_t index, MP4DataReference& reference)
{
    // This also covers missing atoms: their count is 0, so any index is refused and the pointers
    // below are not null.
    if (index == 0 || index > MP4MediaGetDataReferenceCount(media))
        return MP4ErrBadArgument;
    const auto* entry = media.mediaInformation->dataReference()->getEntry(index);
    if (!entry)
        return MP4ErrNotFound;
    // Only URN entries have a name; for others it is left empty.
    const auto* named = dynamic_cast<const MP4DataEntryURNAtom*>(entry);
    reference = {entry->type, entry->flags, entry->location, named ? named->nameURN : ""};
    return MP4ErrNone;
}

MP4Err MP4MediaCheckDataReferences(const MP4MediaAtom& media)
{
    // A media that is not attached to a track, or whose track has no movie, is checked without a
    // file mapping.
    const auto* movie = media.track ? media.track->movie : nullptr;
    for (uint32_t index = 1; index <= MP4MediaGetDataReferenceCount(media); ++index)
        if (const MP4Err error = media.mediaInformation->checkDataReference(index, movie ? &movie->mapping : nullptr))
            return error;
    return MP4ErrNone;
}

MP4Err MP4MediaAddDataReference(
    MP4MediaAtom& media, const std::string& location, const std::string& name, uint32_t& index)
{
    auto* const references = media.mediaInformation ? media.mediaInformation->dataReference() : nullptr;
    if (!references)
        return MP4ErrNotFound;
    std::unique_ptr<MP4DataEntryAtom> entry;
    // The name alone decides the type of the entry: a URN with one, a URL without.
    if (name.empty()) {
        entry = std::make_unique<MP4DataEntryURLAtom>();
    } else {
        // Held by its own type first, as `nameURN` cannot be reached through the base class
        // pointer.
        auto named = std::make_unique<MP4DataEntryURNAtom>();
        named->nameURN = name;
        entry = std::move(named);
    }
    entry->location = location;
    // Without a location the entry is marked as self-contained and shares the track's media data,
    // from which its samples then come.
    if (location.empty()) {
        entry->flags = MP4DataEntryAtom::kSelfContained;
        entry->mediaData = media.track ? media.track->mediaData : nullptr;
    }
    references->addAtom(std::move(entry));
    // The new entry is the last one and references count from 1, so its index equals the count:
    // after two entries it is 3.
    index = references->getEntryCount();
    return MP4ErrNone;
}
