/*
 * Stores the movie header, creates and finds tracks, and passes work on the whole movie down to
 * each track in turn. Parsed children reach their members through adopt, and newTrack sends its
 * track through addAtom. Most operations need the movie header or the media of the tracks and
 * return MP4ErrNotFound without them. Loops over the tracks stop at the first error, so the tracks
 * before it stay changed.
 */
#include "kxfiles/Source/MP4/Atoms/MP4MovieAtoms.h"

#include "kxfiles/Source/MP4/Atoms/MP4MovieFragmentAtoms.h"

using bytes::fourCC;

void MP4MovieHeaderAtom::codeFields(MP4Coder& coder)
{
    // The version has to be known before the first field. It widens only the two times and the
    // duration; the time scale between them keeps its 32 bits.
    const bool isWide = version == 1;
    coder.field(creationTime, isWide, "creationTime");
    coder.field(modificationTime, isWide, "modificationTime");
    coder.field(timeScale, "timeScale");
    coder.field(duration, isWide, "duration");
    coder.field(lx_preferredRate, "lx_preferredRate");
    coder.field(lx_preferredVolume, "lx_preferredVolume");
    coder.data(lx_reserved, "lx_reserved");
    for (auto& value : lx_matrix)
        coder.field(value, "lx_matrix");
    coder.field(lx_previewTime, "lx_previewTime");
    coder.field(lx_previewDuration, "lx_previewDuration");
    coder.field(lx_posterTime, "lx_posterTime");
    coder.field(lx_selectionTime, "lx_selectionTime");
    coder.field(lx_selectionDuration, "lx_selectionDuration");
    coder.field(lx_currentTime, "lx_currentTime");
    coder.field(nextTrackID, "nextTrackID");
}

MP4Err MP4MovieAtom::adopt(MP4Atom& child)
{
    // A child of another type is no error here, unlike in a movie fragment; it just gets no
    // member.
    switch (child.type) {
    case fourCC("mvhd"): return place(movieHeader, child);
    case fourCC("iods"): return place(initialObjectDescriptor, child);
    case fourCC("udta"): return place(userData, child);
    case fourCC("mvex"): return place(movieExtends, child);
    case fourCC("trak"): return placeIn(m_tracks, child, kMostTracks);
    default: return MP4ErrNone;
    }
}

// ---- Tracks

MP4TrackAtom* MP4MovieAtom::findTrack(uint32_t trackID) const
{
    const auto found = std::ranges::find_if(m_tracks, [trackID](const MP4TrackAtom* track) {
        // A parsed track may lack its header, and such a track can't be found by ID.
        return track->trackHeaderAtom && track->trackHeaderAtom->trackID == trackID;
    });
    return found == m_tracks.end() ? nullptr : *found;
}

MP4Err MP4MovieAtom::newTrackWithNextID(uint32_t flags, MP4TrackAtom*& track)
{
    // A header whose nextTrackID is still 0 makes newTrack fail with MP4ErrBadArgument.
    return movieHeader ? newTrack(flags, movieHeader->nextTrackID, track) : MP4ErrNotFound;
}

MP4Err MP4MovieAtom::newTrack(uint32_t flags, uint32_t trackID, MP4TrackAtom*& track)
{
    // Sizes are 16.16 fixed-point, so 320 is stored as 0x01400000. The volume is 8.8, so 0x0100 is
    // 1.0.
    constexpr uint32_t kDefaultWidth = 320 << 16, kDefaultHeight = 240 << 16;
    constexpr uint16_t kFullVolume = 0x0100;
    if (!movieHeader)
        return MP4ErrNotFound;
    // 0 is no valid ID, and UINT32_MAX would make trackID + 1 below wrap to 0.
    if (trackID == 0 || trackID == UINT32_MAX || findTrack(trackID))
        return MP4ErrBadArgument;
    // The next ID never goes down: if it is 3, a new track 7 raises it to 8, while a new track 2
    // leaves it at 3.
    movieHeader->nextTrackID = std::max(movieHeader->nextTrackID, trackID + 1);

    auto made = std::make_unique<MP4TrackAtom>();
    made->newTrackFlags = flags;
    auto& header = made->require(made->trackHeaderAtom);
    header.trackID = trackID;
    header.creationTime = header.modificationTime = MP4GetCurrentTime();
    // A track with both flags is treated as visual and gets no volume.
    if (flags & MP4TrackAtom::kVisual) {
        header.lx_trackWidth = kDefaultWidth;
        header.lx_trackHeight = kDefaultHeight;
    } else if (flags & MP4TrackAtom::kAudio) {
        header.lx_volume = kFullVolume;
    }
    // The pointer is taken first, since made is empty after the move.
    auto* const added = made.get();
    const MP4Err error = addAtom(std::move(made));
    track = error == MP4ErrNone ? added : nullptr;
    return error;
}

void MP4MovieAtom::setMovie(MP4Movie& movie)
{
    // Reaches only the tracks that exist now; newTrack does not set the movie.
    for (auto* track : m_tracks)
        track->movie = &movie;
}

MP4Err MP4MovieAtom::setMediaDataAtom(const std::shared_ptr<MP4MediaDataAtom>& mediaData)
{
    for (auto* track : m_tracks) {
        if (!track->mediaAtom || !track->mediaAtom->mediaInformation)
            return MP4ErrNotFound;
        if (const MP4Err error = track->mediaAtom->mediaInformation->setMediaDataAtom(mediaData))
            return error;
    }
    return MP4ErrNone;
}

MP4Err MP4MovieAtom::shiftChunkOffsets(MP4OffsetShifts shifts)
{
    for (auto* track : m_tracks)
        if (const MP4Err error = track->mediaAtom ? track->mediaAtom->shiftChunkOffsets(shifts) : MP4ErrNotFound)
            return error;
    return MP4ErrNone;
}

MP4Err MP4MovieAtom::updateDuration()
{
    if (!movieHeader)
        return MP4ErrNotFound;
    uint64_t longest = 0;
    for (auto* track : m_tracks) {
        // Each track gets the movie's time scale, so that the durations compared below are in the
        // same unit.
        if (const MP4Err error = track->updateDuration(movieHeader->timeScale))
            return error;
        longest = std::max(longest, track->trackHeaderAtom->duration);
    }
    movieHeader->duration = longest;
    return MP4ErrNone;
}
