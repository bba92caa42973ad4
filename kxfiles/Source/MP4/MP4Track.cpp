/*
 * Reads and changes a track through the atoms below it and the movie above it. Edits are measured
 * in the movie's time scale and samples in that of the media, so functions that convert between
 * them fetch both with getTimeScales, which needs a track with a movie and media. Looking up a
 * reference creates nothing, whereas adding references, user data or fragment defaults creates the
 * atoms that are missing.
 */
#include "kxfiles/Source/MP4/MP4Track.h"

#include "kxfiles/Source/MP4/MP4Movie.h"

using bytes::fourCC;

namespace {

struct TimeScales {
    uint32_t movie = 0;
    uint32_t media = 0;
};

// Succeeds only if both scales are above zero, so callers can divide by either of them.
MP4Err getTimeScales(const MP4TrackAtom& track, TimeScales& scales)
{
    if (!track.movie || !track.mediaAtom)
        return MP4ErrNotFound;
    if (const MP4Err error = MP4MovieGetTimeScale(*track.movie, scales.movie))
        return error;
    if (const MP4Err error = MP4MediaGetTimeScale(*track.mediaAtom, scales.media))
        return error;
    return scales.movie > 0 && scales.media > 0 ? MP4ErrNone : MP4ErrNotFound;
}

}  // namespace

// Returns 0 for a track without a header, a value that no reference accepts as an ID.
uint32_t MP4TrackGetID(const MP4TrackAtom& track) { return track.trackHeaderAtom ? track.trackHeaderAtom->trackID : 0; }

// ---- The media

MP4Err MP4TrackGetMedia(const MP4TrackAtom& track, MP4MediaAtom*& media)
{
    media = track.mediaAtom;
    return media ? MP4ErrNone : MP4ErrNotFound;
}

MP4Err MP4TrackNewMedia(
    MP4TrackAtom& track, MP4MediaAtom*& media, uint32_t handlerType, uint32_t timeScale, const std::string& location)
{
    if (const MP4Err error = track.newMedia(handlerType, timeScale, location, media))
        return error;
    if (track.movie && track.movie->mode == MP4Movie::Mode::LX)
        media->handlerReference->setName(media->handlerReference->name, true);
    return MP4ErrNone;
}

// `duration` and `mediaTime` are in units of the media. Only the rates 0 and 1 are accepted.
MP4Err MP4TrackInsertMedia(MP4TrackAtom& track, int32_t trackStart, int32_t mediaTime, uint64_t duration, int32_t rate)
{
    if (rate != 0 && rate != 1)
        return MP4ErrBadArgument;
    // Media that plays from its start, at the start of the track and at normal speed needs no
    // edit, so none is added; the duration is then only checked for zero.
    if (trackStart == 0 && mediaTime == 0 && rate == 1) {
        if (duration == 0)
            return MP4ErrBadArgument;
    } else {
        TimeScales scales;
        if (const MP4Err error = getTimeScales(track, scales))
            return error;
        // Converts the duration to movie units and rounds down. Multiplying first keeps the
        // precision: with scales of 600 and 48000, 1000 media units give 600000 / 48000 = 12.
        // Dividing first would give 0. `mediaTime` stays in media units.
        const MP4EditListAtom::Edit edit {duration * scales.movie / scales.media, mediaTime, uint32_t(rate)};
        if (const MP4Err error = track.requireEditList().insertSegment(trackStart, edit))
            return error;
    }
    auto* const information = track.mediaAtom ? track.mediaAtom->mediaInformation : nullptr;
    // Media without a data handler share the movie's, so that their samples go into its media
    // data. A handler that is already set is kept.
    if (information && !information->dataHandler && track.movie && track.movie->dataHandler) {
        information->dataHandler = track.movie->dataHandler;
        // Data references count from 1, so an index of 0 is raised to 1 and a larger one is kept.
        information->dataReferenceIndex = std::max(information->dataReferenceIndex, 1U);
    }
    return MP4ErrNone;
}

MP4Err MP4TrackAddToMovieIOD(const MP4TrackAtom& track)
{
    return track.movie ? MP4MovieAddTrackToIOD(*track.movie, track) : MP4ErrNotFound;
}

// ---- Time

MP4Err MP4TrackGetDuration(MP4TrackAtom& track, uint64_t& duration)
{
    uint32_t timeScale = 0;
    // Gives the caller a defined value on every failure below.
    duration = 0;
    if (!track.movie || !track.mediaAtom)
        return MP4ErrNotFound;
    if (const MP4Err error = MP4MovieGetTimeScale(*track.movie, timeScale))
        return error;
    // The media comes first, so that the track is updated from a current duration. The result is
    // in the movie's time scale, which is passed to the track.
    if (const MP4Err error = track.mediaAtom->updateDuration())
        return error;
    if (const MP4Err error = track.updateDuration(timeScale))
        return error;
    duration = track.trackHeaderAtom->duration;
    return MP4ErrNone;
}

// The current duration is needed together with the offset for the empty edit, so a track whose
// duration cannot be determined fails before an edit list is created.
MP4Err MP4TrackSetStartOffset(MP4TrackAtom& track, uint32_t offset)
{
    uint64_t duration = 0;
    if (const MP4Err error = MP4TrackGetDuration(track, duration))
        return error;
    track.requireEditList().setInitialEmptyEdit(offset, duration);
    return MP4ErrNone;
}

// Both results are set in any case. Without an edit list they are 0 and the call fails, which
// tells this apart from a list with no duration.
MP4Err MP4TrackGetEditDurations(const MP4TrackAtom& track, uint32_t& total, uint32_t& initialEmpty)
{
    const auto* edits = track.editAtom ? track.editAtom->editList : nullptr;
    total = edits ? edits->getTotalDuration() : 0;
    initialEmpty = edits ? edits->getInitialEmptyDuration() : 0;
    return edits ? MP4ErrNone : MP4ErrFailed;
}

MP4Err MP4TrackGetEditRate(const MP4TrackAtom& track, uint64_t movieTime, uint32_t& rate)
{
    TimeScales scales;
    MP4EditListAtom::Place place;
    // Preset to the default rate, so that the caller has a usable value if one of the checks below
    // fails.
    rate = place.rate;
    if (const MP4Err error = getTimeScales(track, scales))
        return error;
    // Unlike in MP4TrackMovieTimeToMediaTime, a missing edit list is an error here.
    if (!track.editList())
        return MP4ErrFailed;
    const MP4Err error = track.editList()->mapMovieTime(movieTime, scales.movie, scales.media, place);
    rate = place.rate;
    return error;
}

MP4Err MP4TrackMovieTimeToMediaTime(const MP4TrackAtom& track, uint64_t movieTime, int64_t& mediaTime)
{
    TimeScales scales;
    if (const MP4Err error = getTimeScales(track, scales))
        return error;
    if (!track.editList()) {
        mediaTime = int64_t(movieTime / scales.movie * scales.media);
        return MP4ErrNone;
    }
    MP4EditListAtom::Place place;
    const MP4Err error = track.editList()->mapMovieTime(movieTime, scales.movie, scales.media, place);
    // Assigned even if the mapping failed, so callers must check the error before they use the
    // time.
    mediaTime = place.mediaTime;
    return error;
}

// ---- References

MP4Err MP4TrackAddReference(MP4TrackAtom& track, uint32_t trackID, uint32_t referenceType, uint32_t& index)
{
    if (trackID == 0)
        return MP4ErrBadArgument;
    // The index is the place of the ID in the reference, counted from 1, as
    // MP4TrackGetReferencedTrack expects it. Both atoms are created if they are missing.
    index = track.require(track.trackReferenceAtom).requireReference(referenceType).addTrackID(trackID);
    return MP4ErrNone;
}

// Null means that the track has no references at all or none of this type. The result still
// belongs to the track.
MP4TrackReferenceTypeAtom* MP4TrackGetReferenceAtom(const MP4TrackAtom& track, uint32_t referenceType)
{
    return track.trackReferenceAtom ? track.trackReferenceAtom->findReference(referenceType) : nullptr;
}

uint32_t MP4TrackGetReferenceCount(const MP4TrackAtom& track, uint32_t referenceType)
{
    const auto* references = MP4TrackGetReferenceAtom(track, referenceType);
    return references ? uint32_t(references->trackIDs.size()) : 0;
}

MP4Err MP4TrackGetReferencedTrack(
    const MP4TrackAtom& track, uint32_t referenceType, uint32_t index, MP4TrackAtom*& referenced)
{
    // A missing reference counts as 0 entries, so every index is then too large. This is why the
    // pointer can be dereferenced below without a check.
    if (index == 0 || index > MP4TrackGetReferenceCount(track, referenceType) || !track.movie)
        return MP4ErrBadArgument;
    const uint32_t trackID = MP4TrackGetReferenceAtom(track, referenceType)->trackIDs[index - 1];
    // An entry of 0 refers to no track, and the movie is not searched for it.
    return trackID == 0 ? MP4ErrNotFound : MP4MovieGetTrackByID(*track.movie, trackID, referenced);
}

// ---- Other properties

MP4UserDataAtom& MP4TrackGetUserData(MP4TrackAtom& track) { return track.require(track.userDataAtom); }

MP4Err MP4TrackSetMatrix(MP4TrackAtom& track, const MP4Matrix& matrix)
{
    if (!track.trackHeaderAtom)
        return MP4ErrNotFound;
    track.trackHeaderAtom->lx_matrix = matrix;
    return MP4ErrNone;
}

// MP4MovieStartFragment refuses to work until each track has such an entry, so this must be called
// for all of them first. A track outside a movie has no place for defaults, and the call succeeds
// without effect.
MP4Err MP4TrackSetFragmentDefaults(
    MP4TrackAtom& track, uint32_t duration, uint32_t size, bool isSync, uint32_t paddingBits)
{
    constexpr uint32_t kPaddingBits = 7;
    if (!track.movie)
        return MP4ErrNone;
    auto extends = std::make_unique<MP4TrackExtendsAtom>();
    extends->trackID = MP4TrackGetID(track);
    // The stored flag marks samples that are not sync samples, so `isSync` is inverted. Only the
    // lower three bits of the padding are kept, lest it spill into other flags: 9 would be stored
    // as 1.
    extends->defaults = {.duration = duration,
        .size = size,
        .flags = (isSync ? 0 : mp4::kIsNoSyncSample) | (paddingBits & kPaddingBits) << mp4::kPaddingShift};
    auto& movie = *track.movie->movieAtom;
    return movie.require(movie.movieExtends).addAtom(std::move(extends));
}
