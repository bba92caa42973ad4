/*
 * Sets up a media with its handler, sample table and data reference, and routes samples into them.
 * MP4MediaAtom passes batches to its receiver, after rewriting those of object descriptor streams.
 * MP4MediaInformationAtom adds a description if there is one, finds the data entry that the
 * current description refers to, and records the samples in the table. For reading,
 * openDataReference must succeed first; it provides the data handler and remembers its index until
 * closeDataHandler.
 */
#include "kxfiles/Source/MP4/Atoms/MP4MediaAtoms.h"

#include "kxfiles/Source/FileDates.h"
#include "kxfiles/Source/MP4/Atoms/MP4MediaHeaders.h"
#include "kxfiles/Source/MP4/Atoms/MP4TrackAtoms.h"
#include "kxfiles/Source/MP4/MP4ObjectDescriptorStream.h"

using bytes::fourCC;

// std::time counts from 1970, while dates in MP4 files count from 1904.
uint64_t MP4GetCurrentTime() { return uint64_t(std::time(nullptr) + kSecondsFrom1904To1970); }

// ---- Header

void MP4MediaHeaderAtom::codeFields(MP4Coder& coder)
{
    // The version widens only the two dates and the duration to 64 bits; the time scale keeps its
    // size.
    const bool isWide = version == 1;
    coder.field(creationTime, isWide, "creationTime");
    coder.field(modificationTime, isWide, "modificationTime");
    coder.field(timeScale, "timeScale");
    coder.field(duration, isWide, "duration");
    coder.field(packedLanguage, "packedLanguage");
    coder.field(lx_quality, "lx_quality");
}

// ---- Handler

void MP4HandlerReferenceAtom::codeFields(MP4Coder& coder)
{
    // The component fields are replaced only when a counted name is written; otherwise they go out
    // as they were set or read.
    if (!coder.isReading() && m_hasCountedName) {
        lx_componentType = fourCC("mhlr");
        lx_componentManufacturer = fourCC("korv");
    }
    coder.field(lx_componentType, "lx_componentType");
    coder.field(handlerType, "handlerType");
    coder.field(lx_componentManufacturer, "lx_componentManufacturer");
    coder.field(lx_componentFlags, "lx_componentFlags");
    coder.field(lx_componentFlagsMask, "lx_componentFlagsMask");
    if (coder.isReading())
        readName(coder);
    else
        writeName(coder);
}

void MP4HandlerReferenceAtom::readName(MP4Coder& coder)
{
    MP4Handle stored;
    coder.rest(stored, "handler name");
    // A name is stored either after a length byte or with a closing zero, and only the bytes tell
    // which. In 5 bytes that start with 4, the 4 is a length; 's' in "soun" plus a zero is 115 and
    // does not match the remaining 4. A single zero byte is a counted name of length 0. An empty
    // atom must be excluded first, as it has no front.
    const bool isCounted = !stored.empty() && stored.front() <= INT8_MAX && stored.front() == stored.size() - 1;
    if (isCounted)
        stored.erase(stored.begin());
    else if (!stored.empty() && stored.back() == 0)
        stored.pop_back();
    name.assign(stored.begin(), stored.end());
    coder.stream().message("handler type is '%s'", MP4FourCCToString(handlerType).c_str());
    if (!name.empty())
        coder.stream().message("handler name is '%s'", name.c_str());
}

void MP4HandlerReferenceAtom::writeName(MP4Coder& coder)
{
    MP4Handle stored(name.begin(), name.end());
    if (m_hasCountedName)
        coder.shortData(stored);
    else {
        stored.push_back(0);
        coder.data(std::span(stored));
    }
}

// ---- Media information

MP4Err MP4MediaInformationAtom::adopt(MP4Atom& child)
{
    switch (child.type) {
    case fourCC("dinf"): return place(dataInformation, child);
    case fourCC("stbl"): return place(sampleTable, child);
    case fourCC("vmhd"):
    case fourCC("smhd"):
    case fourCC("hmhd"):
    case fourCC("mdhd"): return place(mediaTypeHeader, child);
    default: return MP4ErrNone;
    }
}

// Remembers the stream from which the atom was parsed, for samples in the movie's own file. Only
// its address is kept, so the stream must outlive the reading of samples.
void MP4MediaInformationAtom::code(MP4Coder& coder)
{
    MP4ContainerAtom::code(coder);
    if (coder.isReading())
        m_inputStream = &coder.stream();
}

// Creates the parts that a new media needs, with a single data entry. Without a location, the
// entry is marked as self-contained and shares the given media data, into which new samples go.
// With a location it gets no media data, and the given atom is not used.
MP4Err MP4MediaInformationAtom::createForHandler(
    uint32_t handlerType, const std::string& location, std::shared_ptr<MP4MediaDataAtom> mediaData)
{
    std::unique_ptr<MP4Atom> header;
    switch (handlerType) {
    case fourCC("soun"): header = std::make_unique<MP4SoundMediaHeaderAtom>(); break;
    case fourCC("vide"): header = std::make_unique<MP4VideoMediaHeaderAtom>(); break;
    case fourCC("hint"): header = std::make_unique<MP4HintMediaHeaderAtom>(); break;
    default: header = std::make_unique<MP4MpegMediaHeaderAtom>();
    }
    if (const MP4Err error = addAtom(std::move(header)))
        return error;
    auto& information = require(dataInformation);
    if (const MP4Err error = require(sampleTable).createDefaultChildren())
        return error;
    auto entry = std::make_unique<MP4DataEntryURLAtom>();
    entry->location = location;
    if (location.empty()) {
        entry->flags = MP4DataEntryAtom::kSelfContained;
        entry->mediaData = std::move(mediaData);
    }
    information.require(information.dataReference).addAtom(std::move(entry));
    return MP4ErrNone;
}

// An empty description is no error and leaves the current one in use. The caller must have checked
// that there is a sample table.
MP4Err MP4MediaInformationAtom::addDescription(std::span<const uint8_t> description)
{
    if (description.empty())
        return MP4ErrNone;
    MP4InputStream stream(description);
    std::unique_ptr<MP4SampleEntryAtom> entry;
    const MP4Err error = MP4ParseSampleEntry(stream, entry);
    return error != MP4ErrNone ? error : sampleTable->addSampleDescription(std::move(entry));
}

MP4Err MP4MediaInformationAtom::addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data)
{
    if (!sampleTable || !dataReference())
        return MP4ErrNotFound;
    // The description comes first because it decides which data reference is current. A batch
    // without samples is thus a way to add only a description.
    if (const MP4Err error = addDescription(batch.description); error != MP4ErrNone || batch.count == 0)
        return error;
    uint32_t index = 0;
    MP4DataEntryAtom* entry = nullptr;
    if (const MP4Err error = sampleTable->getCurrentDataReferenceIndex(index))
        return error;
    if (const MP4Err error = findDataEntry(index, entry))
        return error;
    // The offset has to be taken before the data are added. With 300 bytes in the entry, the batch
    // starts at 300; if it has 100 bytes, the next one starts at 400.
    if (const MP4Err error = sampleTable->addSamples(batch, entry->getDataSize()))
        return error;
    return entry->addData(data);
}

MP4Err MP4MediaInformationAtom::addSampleReferences(const MP4SampleBatch& batch, uint64_t offset)
{
    if (!sampleTable || !dataReference())
        return MP4ErrNotFound;
    if (const MP4Err error = addDescription(batch.description))
        return error;
    uint32_t index = 0;
    MP4DataEntryAtom* entry = nullptr;
    if (const MP4Err error = sampleTable->getCurrentDataReferenceIndex(index))
        return error;
    if (const MP4Err error = sampleTable->addSamples(batch, offset))
        return error;
    const MP4Err error = findDataEntry(index, entry);
    return error != MP4ErrNone ? error : entry->checkSampleReference();
}

// The chunk offsets alone do not tell which file a chunk is in, so the descriptions and data
// references are passed along, and all of these atoms must exist.
MP4Err MP4MediaInformationAtom::shiftChunkOffsets(MP4OffsetShifts shifts)
{
    if (!dataReference() || !sampleTable || !sampleTable->sampleToChunkAtom || !sampleTable->sampleDescriptionAtom
        || !sampleTable->chunkOffsetAtom)
        return MP4ErrNotFound;
    return sampleTable->sampleToChunkAtom->shiftSelfContainedChunkOffsets(
        shifts, *sampleTable->sampleDescriptionAtom, *dataReference(), *sampleTable->chunkOffsetAtom);
}

MP4Err MP4MediaInformationAtom::getDuration(uint32_t& duration) const
{
    if (!sampleTable || !sampleTable->timeToSampleAtom)
        return MP4ErrNotFound;
    duration = sampleTable->timeToSampleAtom->getTotalDuration();
    return MP4ErrNone;
}

// ---- Reading

MP4Err MP4MediaInformationAtom::findDataEntry(uint32_t index, MP4DataEntryAtom*& entry) const
{
    if (!dataReference())
        return MP4ErrNotFound;
    if (index == 0 || index > dataReference()->getEntryCount())
        return MP4ErrBadArgument;
    // The index is valid here, so null means an entry of an unknown kind, which is reported as not
    // found rather than as a bad argument.
    entry = dataReference()->getEntry(index);
    return entry ? MP4ErrNone : MP4ErrNotFound;
}

// Makes dataHandler read from the given entry. Opening the same index again keeps the current
// handler. Only entries in the movie's own file can be opened.
MP4Err MP4MediaInformationAtom::openDataReference(uint32_t index)
{
    if (dataHandler && dataReferenceIndex == index && index != 0)
        return MP4ErrNone;
    MP4DataEntryAtom* entry = nullptr;
    // Closed before any check, so that a failure leaves no handler for another entry behind.
    closeDataHandler();
    if (const MP4Err error = findDataEntry(index, entry))
        return error;
    if (!entry->isMovieFile())
        return MP4ErrFailed;
    // The two handlers count offsets differently: from the start of the media data, or from the
    // start of the file. Media data take precedence over the parsed stream.
    if (entry->mediaData)
        dataHandler = std::make_shared<MP4MediaDataHandler>(entry->mediaData);
    else if (m_inputStream)
        dataHandler = std::make_shared<MP4FileDataHandler>(*m_inputStream);
    else
        return MP4ErrBadArgument;
    dataReferenceIndex = index;
    return MP4ErrNone;
}

void MP4MediaInformationAtom::closeDataHandler()
{
    dataHandler.reset();
    // 0 is no valid index, so it stands for no open reference.
    dataReferenceIndex = 0;
}

// Checks an entry without opening it or changing the current handler. For a file outside the movie
// it only asks whether the file exists, so success does not mean that openDataReference will work.
MP4Err MP4MediaInformationAtom::checkDataReference(uint32_t index, const MP4FileMapping* movieFile) const
{
    if (dataHandler && dataReferenceIndex == index && index != 0)
        return MP4ErrNone;
    MP4DataEntryAtom* entry = nullptr;
    if (const MP4Err error = findDataEntry(index, entry))
        return error;
    return entry->isMovieFile() ? MP4ErrNone : MP4DataEntryExists(movieFile, *entry);
}

// Lets all entries for the movie's own file share one atom; other entries stay as they are. A
// handler that is already open keeps the atom it was created with.
MP4Err MP4MediaInformationAtom::setMediaDataAtom(const std::shared_ptr<MP4MediaDataAtom>& mediaData)
{
    if (!dataReference())
        return MP4ErrNotFound;
    for (uint32_t index = 1; index <= dataReference()->getEntryCount(); ++index) {
        auto* const entry = dataReference()->getEntry(index);
        if (entry && entry->isMovieFile())
            entry->mediaData = mediaData;
    }
    return MP4ErrNone;
}

// ---- Media

MP4Err MP4MediaAtom::adopt(MP4Atom& child)
{
    switch (child.type) {
    case fourCC("mdhd"): return place(mediaHeader, child);
    case fourCC("hdlr"): return place(handlerReference, child);
    case fourCC("minf"): return place(mediaInformation, child);
    default: return MP4ErrNone;
    }
}

MP4Err MP4MediaAtom::setupMedia(
    MP4TrackAtom& owner, uint32_t handlerType, uint32_t timeScale, const std::string& location)
{
    // The language code "und", packed with 5 bits per letter: 21, 14 and 4 give 0x5400 + 0x1C0 +
    // 4.
    constexpr uint16_t kUndeterminedLanguage = 0x55C4;
    // Needed later by addSamples to rewrite descriptors, so the track must outlive its media.
    track = &owner;
    auto& header = require(mediaHeader);
    header.timeScale = timeScale;
    header.creationTime = header.modificationTime = MP4GetCurrentTime();
    header.packedLanguage = kUndeterminedLanguage;
    auto& handler = require(handlerReference);
    handler.handlerType = handlerType;
    handler.setName(MP4FourCCToString(handlerType), false);
    // The entry shares the track's media data, so these must be set before this call.
    return require(mediaInformation).createForHandler(handlerType, location, owner.mediaData);
}

MP4Err MP4MediaAtom::addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data)
{
    if (!receiver())
        return MP4ErrNotFound;
    // Only samples of object descriptor streams need rewriting. A batch without samples has no
    // commands and is passed on as it is.
    if (batch.count == 0 || !handlerReference || handlerReference->handlerType != fourCC("odsm"))
        return receiver()->addSamples(batch, data);
    // Rewriting treats the data as the commands of one sample, so several cannot be handled at
    // once.
    if (batch.count != 1)
        return MP4ErrUnsupported;
    MP4Handle commands(data.begin(), data.end());
    if (const MP4Err error = MP4ReplaceESDescriptors(*track, commands))
        return error;
    // The rewritten commands can have another length, so the size in the batch must be replaced as
    // well. It refers to this local variable, which lives until the call below is done.
    const auto size = uint32_t(commands.size());
    auto rewritten = batch;
    rewritten.sizes = {&size, 1};
    return receiver()->addSamples(rewritten, commands);
}

MP4Err MP4MediaAtom::addSampleReferences(const MP4SampleBatch& batch, uint64_t offset)
{
    return receiver() ? receiver()->addSampleReferences(batch, offset) : MP4ErrNotFound;
}

MP4Err MP4MediaAtom::shiftChunkOffsets(MP4OffsetShifts shifts)
{
    return receiver() ? receiver()->shiftChunkOffsets(shifts) : MP4ErrNotFound;
}

// Takes the duration from the sample table, so it must be called again after samples are added. If
// that fails, the header keeps its old value.
MP4Err MP4MediaAtom::updateDuration()
{
    uint32_t duration = 0;
    if (!mediaInformation || !mediaHeader)
        return MP4ErrNotFound;
    const MP4Err error = mediaInformation->getDuration(duration);
    if (error == MP4ErrNone)
        mediaHeader->duration = duration;
    return error;
}
