/*
 * Merges parsed fragments into the tracks of a movie, and prepares new fragments that receive
 * samples in place of the media. Both directions match tracks by ID and take defaults from the
 * movie extends atom. When merging, each fragment header is completed first, then its data offset
 * is settled, and only then are its samples and edits added. An error ends the loop, and fragments
 * merged before it stay in the movie.
 */
#include "kxfiles/Source/MP4/Atoms/MP4MovieFragmentAtoms.h"

#include "kxfiles/Source/MP4/MP4Media.h"
#include "kxfiles/Source/MP4/MP4Track.h"

using bytes::fourCC;

// ---- Defaults of the tracks

MP4Err MP4MovieExtendsAtom::adopt(MP4Atom& child) { return placeIn(m_trackExtends, child, kMostTracks); }

MP4TrackExtendsAtom* MP4MovieExtendsAtom::findTrackExtends(uint32_t trackID) const
{
    const auto found = std::ranges::find(m_trackExtends, trackID, &MP4TrackExtendsAtom::trackID);
    return found == m_trackExtends.end() ? nullptr : *found;
}

MP4Err MP4MovieExtendsAtom::refreshDefaults(const MP4MovieAtom& movie)
{
    for (auto* extends : m_trackExtends) {
        const auto* track = movie.findTrack(extends->trackID);
        const auto* media = track && track->mediaAtom ? track->mediaAtom->mediaInformation : nullptr;
        if (!media || !media->sampleTable)
            return MP4ErrNotFound;
        // createTrackFragments copies these defaults, so a refresh has to come before it;
        // fragments that exist already don't see the new value.
        extends->defaults.descriptionIndex = media->sampleTable->getCurrentSampleDescriptionIndex();
    }
    return MP4ErrNone;
}

MP4Err MP4MovieExtendsAtom::createTrackFragments(
    MP4MovieFragmentAtom& fragment, const MP4MovieAtom& movie, const std::shared_ptr<MP4MediaDataAtom>& mediaData)
{
    for (const auto* extends : m_trackExtends) {
        const auto* track = movie.findTrack(extends->trackID);
        if (!track || !track->mediaAtom)
            return MP4ErrNotFound;
        auto made = std::make_unique<MP4TrackFragmentAtom>();
        made->mediaData = mediaData;
        made->trackDefaults = extends->defaults;
        auto& header = made->require(made->header);
        header.trackID = extends->trackID;
        header.defaults.descriptionIndex = extends->defaults.descriptionIndex;
        // The media keeps a bare pointer to the track fragment, which the movie fragment will own.
        // Call setSampleReceiver with null before that fragment is destroyed, or further samples
        // go to a dead object.
        track->mediaAtom->setSampleReceiver(made.get());
        if (const MP4Err error = fragment.addAtom(std::move(made)))
            return error;
    }
    return MP4ErrNone;
}

// ---- Fragment

MP4Err MP4MovieFragmentAtom::adopt(MP4Atom& child)
{
    // Only these two types may occur; another child makes the fragment malformed.
    switch (child.type) {
    case fourCC("mfhd"): return replace(fragmentHeader, child);
    case fourCC("traf"): return placeIn(m_trackFragments, child);
    default: return MP4ErrMalformed;
    }
}

MP4Err MP4MovieFragmentAtom::shiftChunkOffsets(MP4OffsetShifts shifts)
{
    for (auto* fragment : m_trackFragments)
        if (const MP4Err error = fragment->shiftChunkOffsets(shifts))
            return error;
    return MP4ErrNone;
}

// Values that are missing in the header come from the track's 'trex' atom, or follow from the end of the last fragment.
MP4Err MP4MovieFragmentAtom::mergeIntoMovie(MP4MovieAtom& movie)
{
    using Header = MP4TrackFragmentHeaderAtom;
    // Carried from one track fragment to the next. With a streamOffset of 1000 and 300 bytes of
    // data in the first, a second without a base offset starts at 1300, and one with
    // kBaseIsFragment at 1000 again.
    uint64_t dataOffset = streamOffset;
    for (auto* fragment : m_trackFragments) {
        auto* const header = fragment->header;
        auto* const track = header ? movie.findTrack(header->trackID) : nullptr;
        const auto* extends =
            header && movie.movieExtends ? movie.movieExtends->findTrackExtends(header->trackID) : nullptr;
        // The 'trex' atom is required even if the header has all values itself.
        if (!track || !track->mediaAtom || !extends)
            return MP4ErrNotFound;
        fragment->trackDefaults = extends->defaults;
        if (!(header->flags & Header::kHasDescriptionIndex))
            header->defaults.descriptionIndex = extends->defaults.descriptionIndex;
        if (!(header->flags & Header::kHasDuration))
            header->defaults.duration = extends->defaults.duration;
        if (!(header->flags & Header::kHasSize))
            header->defaults.size = extends->defaults.size;
        if (!(header->flags & Header::kHasFlags))
            header->defaults.flags = extends->defaults.flags;
        // An offset given in the header wins over kBaseIsFragment. With neither flag, the end of
        // the previous data stands.
        if (header->flags & Header::kHasBaseDataOffset)
            dataOffset = header->base_data_offset;
        else if (header->flags & Header::kBaseIsFragment)
            dataOffset = streamOffset;
        header->base_data_offset = dataOffset;
        dataOffset += fragment->getDataSize();
        if (const MP4Err error = mergeTrackFragment(*fragment, *track))
            return error;
    }
    return MP4ErrNone;
}

MP4Err MP4MovieFragmentAtom::mergeTrackFragment(MP4TrackFragmentAtom& fragment, MP4TrackAtom& track)
{
    constexpr int32_t kAtEnd = -1;
    uint64_t before = 0, after = 0;
    auto& media = *track.mediaAtom;
    // Taken before the merge, as the new samples change the media's duration.
    if (const MP4Err error = MP4MediaGetDuration(media, before))
        return error;
    // Such a fragment has no samples, only a gap. A media time of -1 marks an edit that plays
    // nothing.
    if (fragment.header->flags & MP4TrackFragmentHeaderAtom::kDurationIsEmpty) {
        // Without edits the whole media plays. Once there is a list, only what it names plays, so
        // the media so far needs an edit before the gap: with 5000 units present and a gap of
        // 1000, the edits are 0 for 5000, then -1 for 1000.
        if (before > 0 && !track.editAtom)
            if (const MP4Err error = MP4TrackInsertMedia(track, kAtEnd, 0, before, 1))
                return error;
        return MP4TrackInsertMedia(track, kAtEnd, -1, fragment.header->defaults.duration, 1);
    }
    if (const MP4Err error = fragment.mergeIntoMedia(media))
        return error;
    if (const MP4Err error = MP4MediaGetDuration(media, after))
        return error;
    // An existing edit list has to be extended to cover the new samples: if the duration grew from
    // 5000 to 7000, the new edit starts at 5000 and lasts 2000. Without a list they play anyway.
    return track.editAtom ? MP4TrackInsertMedia(track, kAtEnd, int32_t(before), after - before, 1) : MP4ErrNone;
}
