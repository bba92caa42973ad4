// Creates new sample descriptions, and changes serialised ones.
#include "kxfiles/Source/MP4/MP4Track.h"

using bytes::fourCC;

namespace {

// The flags of the new track choose the type of entry. Visual is tested before audio and so wins
// if both are set; with neither, the general MPEG entry is used.
MP4Err makeEntry(const MP4TrackAtom& track, std::unique_ptr<MP4SampleEntryAtom>& entry)
{
    if (track.newTrackFlags & MP4TrackAtom::kVisual) {
        entry = std::make_unique<MP4VisualSampleEntryAtom>();
    } else if (track.newTrackFlags & MP4TrackAtom::kAudio) {
        uint32_t timeScale = 0;
        if (!track.mediaAtom || MP4MediaGetTimeScale(*track.mediaAtom, timeScale) != MP4ErrNone)
            return MP4ErrNotFound;
        auto audio = std::make_unique<MP4AudioSampleEntryAtom>();
        // The field has 16 bits: 44100 is stored as it is, while 96000 does not fit and becomes 0.
        audio->timeScale = timeScale <= UINT16_MAX ? uint16_t(timeScale) : 0;  // the media header also has it
        entry = std::move(audio);
    } else {
        entry = std::make_unique<MP4MPEGSampleEntryAtom>();
    }
    return MP4ErrNone;
}

// `decoderSpecificInfo` must be a complete serialised descriptor, since it is parsed and not just
// wrapped. If it is empty, the stream simply has none.
MP4Err makeStream(const MP4DecoderSettings& settings, std::unique_ptr<MP4ES_Descriptor>& stream)
{
    stream = std::make_unique<MP4ES_Descriptor>();
    stream->decoderConfig = std::make_unique<MP4DecoderConfigDescriptor>();
    auto& config = *stream->decoderConfig;
    config.objectTypeIndication = settings.objectType;
    config.streamType = settings.streamType;
    config.bufferSizeDB = settings.bufferSize;
    config.maxBitrate = settings.maxBitrate;
    config.avgBitrate = settings.avgBitrate;
    // This short form is meant for files; MP4MovieMakeTrackESDescriptor replaces it by explicit
    // values for players.
    stream->slConfig = std::make_unique<MP4SLConfigDescriptor>(
        MP4SLConfig {.predefined = MP4SLConfigDescriptor::kPredefinedForFiles, .useTimestampsFlag = true});
    if (settings.decoderSpecificInfo.empty())
        return MP4ErrNone;
    MP4InputStream info(settings.decoderSpecificInfo);
    return MP4ParseDescriptor(info, config.decoderSpecificInfo);
}

// Applies `change` to a serialised entry.
MP4Err edit(MP4Handle& description, auto change)
{
    // The bytes are parsed, changed as an object and serialised back into the same handle. If
    // parsing or `change` fails, the description has not been touched.
    MP4InputStream stream(description);
    std::unique_ptr<MP4SampleEntryAtom> entry;
    if (const MP4Err error = MP4ParseSampleEntry(stream, entry))
        return error;
    const MP4Err error = change(*entry);
    return error != MP4ErrNone ? error : entry->serialise(description);
}

// Tells two failures apart: an entry without an ESD atom is a bad argument, while an atom without
// a descriptor gives "not found". The casts to MP4Err give the lambda's returns one common type.
MP4Err editStream(MP4Handle& description, auto change)
{
    return edit(description, [&](MP4SampleEntryAtom& entry) {
        if (!entry.ESDAtom())
            return MP4Err(MP4ErrBadArgument);
        auto* const stream = entry.ESDAtom()->ESDescriptor();
        return stream ? change(*stream) : MP4Err(MP4ErrNotFound);
    });
}

}  // namespace

// Entry and stream are made first, so that unusable settings fail before the track gets a new
// reference.
MP4Err MP4TrackNewSampleDescription(MP4TrackAtom& track, MP4Handle& description, uint16_t dataReferenceIndex,
    const MP4DecoderSettings& settings, uint32_t clockTrackID)
{
    std::unique_ptr<MP4SampleEntryAtom> entry;
    std::unique_ptr<MP4ES_Descriptor> stream;
    if (const MP4Err error = makeEntry(track, entry))
        return error;
    if (const MP4Err error = makeStream(settings, stream))
        return error;
    uint32_t index = 0;
    // A clock track of 0 means that none is wanted. The 'sync' reference added here is what
    // MP4MovieMakeTrackESDescriptor later turns into the stream's OCRESID. The index is not
    // needed.
    if (clockTrackID != 0)
        if (const MP4Err error = MP4TrackAddReference(track, clockTrackID, fourCC("sync"), index))
            return error;
    auto atom = std::make_unique<MP4ESDAtom>();
    atom->descriptor = std::move(stream);
    entry->dataReferenceIndex = dataReferenceIndex;
    entry->child = std::move(atom);
    return entry->serialise(description);
}

MP4Err MP4SetSampleDescriptionPriority(MP4Handle& description, uint8_t priority)
{
    return editStream(description, [&](MP4ES_Descriptor& stream) {
        stream.streamPriority = priority;
        return MP4Err(MP4ErrNone);
    });
}

// `descriptor` must be in serialised form. It is parsed inside the change, so a malformed one
// leaves the description as it was. The stream takes ownership of the parsed object and may refuse
// it.
MP4Err MP4AddDescriptorToSampleDescription(MP4Handle& description, const MP4Handle& descriptor)
{
    return editStream(description, [&](MP4ES_Descriptor& stream) {
        MP4InputStream bytesOfDescriptor(descriptor);
        std::unique_ptr<MP4Descriptor> added;
        const MP4Err error = MP4ParseDescriptor(bytesOfDescriptor, added);
        return error != MP4ErrNone ? error : stream.addDescriptor(std::move(added));
    });
}

// Only visual entries have these fields; for others, the call fails and the description keeps its
// bytes.
MP4Err MP4SetVisualSampleDescriptionSize(MP4Handle& description, uint16_t width, uint16_t height)
{
    return edit(description, [&](MP4SampleEntryAtom& entry) {
        auto* const visual = dynamic_cast<MP4VisualSampleEntryAtom*>(&entry);
        if (!visual)
            return MP4Err(MP4ErrBadArgument);
        visual->width = width;
        visual->height = height;
        return MP4Err(MP4ErrNone);
    });
}

MP4Err MP4SetSampleDescriptionType(MP4Handle& description, uint32_t type)
{
    return edit(description, [&](MP4SampleEntryAtom& entry) {
        entry.type = type;
        // Compares the first three characters only. Types such as 'mp4v' and 'mp4a' keep the child
        // atom, which MP4TrackNewSampleDescription fills with the ES descriptor; a change to
        // 'avc1' drops it.
        if (type >> 8 != fourCC("mp4\0") >> 8)
            entry.child.reset();
        return MP4Err(MP4ErrNone);
    });
}
