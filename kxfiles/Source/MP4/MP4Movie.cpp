/*
 * Gives access to the tracks, header values, object descriptor and user data of a movie. Each
 * function goes through `movie.movieAtom`, which therefore must exist, so a movie has to be opened
 * or created first. The movie atom makes new tracks, and a helper then ties them to the movie and
 * its media data. Indexes count from 1 here and are converted where the containers below count
 * from 0.
 */
#include "kxfiles/Source/MP4/MP4Movie.h"

#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"

using namespace mp4;

namespace {

// Null if the movie has no such atom, the atom holds no descriptor, or the descriptor is of
// another class. Callers report all three as MP4ErrNotFound.
MP4ObjectDescriptor* objectDescriptorOf(const MP4Movie& movie)
{
    const auto* atom = movie.movieAtom->initialObjectDescriptor;
    return atom ? dynamic_cast<MP4ObjectDescriptor*>(atom->descriptor().get()) : nullptr;
}

// Takes the result of creating the track and returns it unchanged, so that a failure reaches the
// caller without the track being touched.
MP4Err prepareTrack(MP4Movie& movie, MP4Err error, MP4TrackAtom* track)
{
    if (error == MP4ErrNone) {
        track->mediaData = movie.mediaData;
        // A plain pointer to the movie, which must therefore outlive any use of it through the
        // track.
        track->movie = &movie;
    }
    return error;
}

}  // namespace

// ---- Tracks

uint32_t MP4MovieGetTrackCount(const MP4Movie& movie) { return uint32_t(movie.movieAtom->tracks().size()); }

MP4Err MP4MovieGetIndexedTrack(const MP4Movie& movie, uint32_t index, MP4TrackAtom*& track)
{
    if (index == 0 || index > MP4MovieGetTrackCount(movie))
        return MP4ErrBadArgument;
    // Track 1 is element 0. With three tracks, 1 to 3 are valid, and for others `track` is not
    // changed.
    track = movie.movieAtom->tracks()[index - 1];
    return MP4ErrNone;
}

MP4Err MP4MovieGetTrackByID(const MP4Movie& movie, uint32_t trackID, MP4TrackAtom*& track)
{
    // Searches by ID, which need not match the track's index. Unlike with an index, `track`
    // becomes null if nothing is found.
    track = movie.movieAtom->findTrack(trackID);
    return track ? MP4ErrNone : MP4ErrBadArgument;
}

MP4Err MP4MovieNewTrack(MP4Movie& movie, uint32_t flags, MP4TrackAtom*& track)
{
    return prepareTrack(movie, movie.movieAtom->newTrackWithNextID(flags, track), track);
}

MP4Err MP4MovieNewTrackWithID(MP4Movie& movie, uint32_t flags, uint32_t trackID, MP4TrackAtom*& track)
{
    return prepareTrack(movie, movie.movieAtom->newTrack(flags, trackID, track), track);
}

// ---- The header and the object descriptor

MP4Err MP4MovieGetTimeScale(const MP4Movie& movie, uint32_t& timeScale)
{
    const auto* header = movie.movieAtom->movieHeader;
    timeScale = header ? header->timeScale : 0;
    return header ? MP4ErrNone : MP4ErrNotFound;
}

MP4Err MP4MovieGetDuration(MP4Movie& movie, uint64_t& duration)
{
    // Brings the header's duration up to date before it is read; on failure the result is 0.
    const MP4Err error = movie.movieAtom->updateDuration();
    duration = error == MP4ErrNone ? movie.movieAtom->movieHeader->duration : 0;
    return error;
}

MP4Err MP4MovieSetMatrix(MP4Movie& movie, const MP4Matrix& matrix)
{
    auto* const header = movie.movieAtom->movieHeader;
    if (header)
        header->lx_matrix = matrix;
    return header ? MP4ErrNone : MP4ErrNotFound;
}

MP4Err MP4MovieAddTrackToIOD(MP4Movie& movie, const MP4TrackAtom& track)
{
    auto* const descriptor = objectDescriptorOf(movie);
    if (!descriptor || !track.trackHeaderAtom)
        return MP4ErrNotFound;
    // The descriptor stores just the track's ID, hence the need for a track header.
    return descriptor->addDescriptor(std::make_unique<MP4ES_ID_IncDescriptor>(track.trackHeaderAtom->trackID));
}

MP4Err MP4MovieAddDescriptorToIOD(MP4Movie& movie, const MP4Handle& descriptor)
{
    constexpr uint8_t kRefused[] = {0, 1, 2, 3, 4, 5, 6, 11, 12, 14, 15, 16, 17};
    MP4InputStream stream(descriptor);
    const uint8_t tag = descriptor.empty() ? 0 : descriptor.front();  // as parsing it may change it
    std::unique_ptr<MP4Descriptor> parsed;
    // Parsing comes before the check of the tag, so malformed bytes give the parser's error even
    // if their tag would be refused.
    if (const MP4Err error = MP4ParseDescriptor(stream, parsed))
        return error;
    // Tests the first byte of the input: 3 is refused, 13 is let through. Empty input counts as 0
    // and is refused as well.
    if (std::ranges::count(kRefused, tag) > 0)
        return MP4ErrBadArgument;
    auto* const target = objectDescriptorOf(movie);
    return target ? target->addDescriptor(std::move(parsed)) : MP4ErrNotFound;
}

// ---- User data

MP4Err MP4MovieAddUserDataItem(MP4Movie& movie, uint32_t type, std::span<const uint8_t> data)
{
    // Checked first, so that a refused item does not touch the movie's user data.
    if (type == 0 || data.empty())
        return MP4ErrBadArgument;
    movie.movieAtom->require(movie.movieAtom->userData).addItem(type, data);
    return MP4ErrNone;
}

MP4Err MP4MovieGetUserDataItem(const MP4Movie& movie, uint32_t type, uint32_t index, MP4Handle& data)
{
    const auto* userData = movie.movieAtom->userData;
    // Item 1 is item 0 in the atom. An index of 0 is refused because subtracting 1 would wrap to
    // the largest number.
    return userData && index > 0 ? userData->getItem(type, index - 1, data) : MP4ErrBadArgument;
}

MP4Err MP4MovieGetUserDataTypeCount(const MP4Movie& movie, uint32_t& count)
{
    const auto* userData = movie.movieAtom->userData;
    // Without user data the count is 0 and an error is returned, which tells this case apart from
    // user data without any types.
    count = userData ? userData->getTypeCount() : 0;
    return userData ? MP4ErrNone : MP4ErrBadArgument;
}

MP4Err MP4MovieGetUserDataEntryCount(const MP4Movie& movie, uint32_t type, uint32_t& count)
{
    const auto* userData = movie.movieAtom->userData;
    count = userData ? userData->getItemCount(type) : 0;
    return userData ? MP4ErrNone : MP4ErrBadArgument;
}
