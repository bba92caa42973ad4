/*
 * Derives what a player receives from what the file stores, working on copies so that the movie's
 * own descriptors stay as they are. A track's ES descriptor comes from its sample description and
 * is completed with the track's ID, references and time scales. The movie's object descriptor
 * collects these for the tracks it includes. Samples get a packet header; those of object
 * descriptor streams first pass through MP4RewriteODCommands, which in turn asks for ES
 * descriptors here.
 */
#include "kxfiles/Source/MP4/MP4StreamForm.h"

#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"
#include "kxfiles/Source/MP4/MP4ObjectDescriptorStream.h"
#include "kxfiles/Source/MP4/MP4Track.h"

using bytes::fourCC;

namespace {

// Only the first track of a reference counts, as the descriptor fields filled from it hold a
// single ID. Returns 0 if there is none, which callers take as "leave the field alone".
uint16_t firstReferenced(const MP4TrackAtom& track, uint32_t referenceType)
{
    const auto* reference = MP4TrackGetReferenceAtom(track, referenceType);
    return reference && !reference->trackIDs.empty() ? uint16_t(reference->trackIDs.front()) : 0;
}

// Time stamps and durations are in units of the media, the clock reference in units of the movie.
// With a movie scale of 600 and a media scale of 48000, `OCRResolution` becomes 600 and the other
// fields 48000.
void setTimeScales(MP4SLConfig& config, uint32_t movieTimeScale, uint32_t mediaTimeScale)
{
    config.timestampResolution = mediaTimeScale;
    config.OCRResolution = movieTimeScale;
    config.timeScale = mediaTimeScale;
    config.AUDuration = config.CUDuration = uint16_t(mediaTimeScale);
}

}  // namespace

MP4Err MP4MovieMakeTrackESDescriptor(const MP4Movie& movie, uint32_t trackID, int64_t mediaTime,
    const MP4SLConfig* slTemplate, std::unique_ptr<MP4ES_Descriptor>& descriptor)
{
    // These lengths match the header that MP4MediaGetSLPacketAtTime writes: 32-bit time stamps and
    // a 5-bit packet number. Change them together.
    constexpr uint8_t kTimestampLength = 32, kSequenceNumberLength = 5;
    MP4TrackAtom* track = nullptr;
    MP4MediaAtom* media = nullptr;
    MP4ES_Descriptor* stored = nullptr;
    std::unique_ptr<MP4Descriptor> copy;
    uint32_t index = 0, movieTimeScale = 0, mediaTimeScale = 0;
    if (const MP4Err error = MP4MovieGetTrackByID(movie, trackID, track))
        return error;
    if (const MP4Err error = MP4TrackGetMedia(*track, media))
        return error;
    // A track can have several sample descriptions, so the time decides which one is used.
    if (const MP4Err error = MP4MediaGetSampleDescriptionIndexAtTime(*media, mediaTime, index))
        return error;
    if (const MP4Err error = MP4MediaGetESDescriptor(*media, index, stored))
        return error;
    // `stored` belongs to the media. Everything below changes the copy.
    if (const MP4Err error = MP4CopyDescriptor(*stored, copy))
        return error;
    if (const MP4Err error = MP4MovieGetTimeScale(movie, movieTimeScale))
        return error;
    if (const MP4Err error = MP4MediaGetTimeScale(*media, mediaTimeScale))
        return error;

    std::unique_ptr<MP4ES_Descriptor> stream(static_cast<MP4ES_Descriptor*>(copy.release()));
    stream->ESID = uint16_t(trackID);
    // Without a 'dpnd' or 'sync' reference, the value from the stored descriptor remains.
    if (const uint16_t other = firstReferenced(*track, fourCC("dpnd")))
        stream->dependsOnES = other;
    if (const uint16_t clock = firstReferenced(*track, fourCC("sync")))
        stream->OCRESID = clock;
    // A template wins over the stored configuration, but its time scales are overwritten with
    // those of this movie and track. Without one, only the predefined configuration for files is
    // replaced; an explicit one is kept entirely, including its time scales.
    if (slTemplate) {
        stream->slConfig = std::make_unique<MP4SLConfigDescriptor>(*slTemplate);
        setTimeScales(stream->slConfig->config, movieTimeScale, mediaTimeScale);
    } else if (!stream->slConfig) {
        return MP4ErrNotFound;
    } else if (stream->slConfig->config.predefined == MP4SLConfigDescriptor::kPredefinedForFiles) {
        auto& config = stream->slConfig->config;
        // The assignment resets each field that is not named, `predefined` among them, so the time
        // scales must be set after it.
        config = {.useRandomAccessPointFlag = true,
            .useTimestampsFlag = true,
            .timestampLength = kTimestampLength,
            .packetSeqNumLength = kSequenceNumberLength};
        setTimeScales(config, movieTimeScale, mediaTimeScale);
    }
    descriptor = std::move(stream);
    return MP4ErrNone;
}

MP4Err MP4MovieGetInitialObjectDescriptor(const MP4Movie& movie, const MP4SLConfig* slTemplate, MP4Handle& descriptor)
{
    const auto* atom = movie.movieAtom->initialObjectDescriptor;
    std::unique_ptr<MP4Descriptor> copy;
    if (!atom || !atom->descriptor())
        return MP4ErrMalformed;
    if (const MP4Err error = MP4CopyDescriptor(*atom->descriptor(), copy))
        return error;
    auto* const object = dynamic_cast<MP4ObjectDescriptor*>(copy.get());
    // In a file, the object descriptor names its streams by track ID in `esIdIncs`. References by
    // place cannot be resolved here, because no reference atom comes with them.
    if (!object || !object->esIdRefs.empty())
        return MP4ErrMalformed;
    for (const auto& included : std::exchange(object->esIdIncs, {})) {
        std::unique_ptr<MP4ES_Descriptor> stream;
        const uint32_t trackID = static_cast<const MP4ES_ID_IncDescriptor&>(*included).trackID;  // as its tag states
        // Uses the description that is valid at the start of each track. One track that fails
        // makes the whole call fail.
        if (const MP4Err error = MP4MovieMakeTrackESDescriptor(movie, trackID, 0, slTemplate, stream))
            return error;
        object->addDescriptor(std::move(stream));
    }
    // Files use tags of their own for object descriptors, so the copy gets the one for players
    // that fits its type.
    object->tag = dynamic_cast<MP4InitialObjectDescriptor*>(object) ? mp4::kInitialObjectDescriptorTag
                                                                    : mp4::kObjectDescriptorTag;
    return object->serialise(descriptor);
}

MP4Err MP4MediaGetSLPacketAtTime(
    MP4MediaAtom& media, uint8_t sequenceNumber, int64_t mediaTime, MP4Handle& packet, MP4Sample& sample)
{
    enum Flags : uint8_t { kHasCompositionTime = 1, kHasDecodeTime = 2, kIsSyncSample = 4 };
    uint32_t handlerType = 0;
    MP4Handle data;
    if (const MP4Err error = MP4MediaGetHandlerDescription(media, handlerType))
        return error;
    if (handlerType == fourCC("crsm"))
        return MP4ErrUnsupported;
    if (const MP4Err error = MP4MediaGetSampleAtTime(media, mediaTime, data, sample))
        return error;
    const auto* reference = media.track ? MP4TrackGetReferenceAtom(*media.track, fourCC("mpod")) : nullptr;
    // Such samples name streams by places in the 'mpod' reference, which a player cannot look up.
    // Without that reference, the data is passed on as stored. The rewriting can change the size,
    // so it must come before the length is written.
    if (handlerType == fourCC("odsm") && reference)
        if (const MP4Err error =
                MP4RewriteODCommands(*media.track, data, int64_t(sample.decodeTime), *reference, nullptr))
            return error;

    // Without a composition offset both times are equal, and the composition time alone is enough.
    const bool hasDecodeTime = sample.flags & MP4Sample::kHasCompositionOffset;
    ByteWriter writer;
    // The packet number takes the upper five bits and the flags the lower three. Number 3 for a
    // sync sample without decode time gives 24 + 4 + 1 = 29. Numbers wrap at 32, as the cast drops
    // higher bits: 33 is written as 1. The sample's flag marks the opposite, samples that are not
    // sync samples, hence the inversion.
    writer.write<uint8_t>(uint8_t(sequenceNumber << 3 | (sample.flags & MP4Sample::kIsNoSyncSample ? 0 : kIsSyncSample)
        | (hasDecodeTime ? kHasDecodeTime : 0) | kHasCompositionTime));
    if (hasDecodeTime)
        writer.write<uint32_t>(uint32_t(sample.decodeTime));
    writer.write<uint32_t>(uint32_t(sample.compositionTime()));
    writer.write<uint32_t>(uint32_t(data.size()));
    writer.writeBytes(data);
    packet = writer.takeData();
    return MP4ErrNone;
}
