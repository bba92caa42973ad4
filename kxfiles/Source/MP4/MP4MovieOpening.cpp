// How a file becomes a movie: its atoms are parsed one after the other, fragments are merged into their tracks, and all
// 'mdat' atoms become one.
#include "kxfiles/Source/MP4/MP4Movie.h"

using bytes::fourCC;

namespace {

using MediaDataList = std::vector<std::unique_ptr<MP4MediaDataAtom>>;
using FragmentList = std::vector<std::unique_ptr<MP4MovieFragmentAtom>>;

// Only for types for which the factory creates an `Atom`.
template <typename Atom>
std::unique_ptr<Atom> as(std::unique_ptr<MP4Atom>& atom)
{
    // The cast is unchecked, so the caller must have looked at the type. Ownership moves to the
    // result and `atom` is null afterwards.
    return std::unique_ptr<Atom>(static_cast<Atom*>(atom.release()));
}

template <typename Atom>
MP4Err keepOne(std::unique_ptr<Atom>& place, std::unique_ptr<MP4Atom>& atom)
{
    // A second atom of a kind that may occur once makes the file malformed; the first one stays in
    // place.
    if (place)
        return MP4ErrMalformed;
    place = as<Atom>(atom);
    return MP4ErrNone;
}

// Some programs append such a tag to any file.
bool isID3v1Tag(MP4InputStream& stream)
{
    // Only looks when exactly this many bytes are left. The read leaves position and status alone,
    // so if it is no tag, parsing goes on from the same place.
    constexpr uint64_t kSize = 128;
    uint8_t start[3] {};
    return stream.available() == kSize && stream.readAt(stream.tell(), start) == MP4ErrNone
        && std::ranges::equal(start, std::string_view("TAG"));
}

MP4Err parseAtoms(MP4Movie& movie, MediaDataList& mediaData, FragmentList& fragments)
{
    auto& stream = *movie.inputStream;
    // Some programs leave a few bytes after the last atom.
    while (stream.available() >= MP4Atom::kSmallest && !isID3v1Tag(stream)) {
        std::unique_ptr<MP4Atom> atom;
        MP4Err error = MP4ParseAtom(stream, atom);
        if (error != MP4ErrNone)
            return error;
        // Atoms of other types have been parsed to get past them and are dropped at the end of the
        // pass. The two lists keep the order of the file.
        switch (atom->type) {
        case fourCC("ftyp"): error = keepOne(movie.fileType, atom); break;
        case fourCC("jP  "): error = keepOne(movie.jp2Signature, atom); break;
        case fourCC("jp2h"): error = keepOne(movie.jp2Header, atom); break;
        case fourCC("moov"): error = keepOne(movie.movieAtom, atom); break;
        case fourCC("mdat"): mediaData.push_back(as<MP4MediaDataAtom>(atom)); break;
        case fourCC("moof"): fragments.push_back(as<MP4MovieFragmentAtom>(atom)); break;
        }
        if (error != MP4ErrNone)
            return error;
    }
    // Of all these atoms only 'moov' is required.
    return movie.movieAtom ? MP4ErrNone : MP4ErrNotFound;
}

MP4Err mergeFragments(MP4MovieAtom& movie, const FragmentList& fragments, bool anyNumbers)
{
    for (uint32_t number = 1; const auto& fragment : fragments) {
        const auto* header = fragment->fragmentHeader;
        // Numbers must run 1, 2, 3 and so on: 1, 2, 4 fails at the third fragment unless
        // `anyNumbers` is set. A missing header always fails.
        if (!header || (header->sequence_number != number++ && !anyNumbers))
            return MP4ErrMalformed;
        if (const MP4Err error = fragment->mergeIntoMovie(movie))
            return error;
    }
    // Done after the loop, as fragments add samples to the tracks, and also for a movie without
    // fragments.
    return movie.updateDuration();
}

// Makes chunk offsets relative to the start of all samples.
MP4Err joinMediaData(MP4Movie& movie, const MediaDataList& mediaData)
{
    const auto joined = std::make_shared<MP4MediaDataAtom>();
    for (const auto& atom : mediaData)
        joined->appendMediaData(*atom);
    // Without sample data `movie.mediaData` stays null and the chunk offsets are not changed.
    if (joined->dataSize() == 0)
        return MP4ErrNone;
    std::vector<MP4OffsetShift> shifts;
    // Each range of the file gets the distance to its place in the joined data. If 100 bytes from
    // file offset 40 go to position 0, the shift for 40 to 140 is -40, and a chunk at 60 moves to
    // 20.
    for (const auto& range : joined->fileRanges())
        shifts.push_back({range.offset, range.offset + range.size, int64_t(range.position - range.offset)});
    movie.mediaData = joined;
    if (const MP4Err error = movie.movieAtom->setMediaDataAtom(joined))
        return error;
    return movie.movieAtom->shiftChunkOffsets(shifts);
}

MP4Err open(std::unique_ptr<MP4Movie>& result, std::unique_ptr<MP4Movie> movie, uint32_t flags)
{
    MediaDataList mediaData;
    FragmentList fragments;
    // Both settings must be made before parsing, which happens in the next step.
    movie->inputStream->setDebug(flags & kMP4Debug);
    movie->inputStream->setForgiving(flags & kMP4AnyContent);
    if (const MP4Err error = parseAtoms(*movie, mediaData, fragments))
        return error;
    movie->movieAtom->setMovie(*movie);
    // Must precede joinMediaData: chunks that come from fragments also have file offsets and need
    // the same shift.
    if (const MP4Err error = mergeFragments(*movie->movieAtom, fragments, flags & kMP4AnyContent))
        return error;
    // With kMP4NoMediaData the chunk offsets remain relative to the file.
    if (!(flags & kMP4NoMediaData))
        if (const MP4Err error = joinMediaData(*movie, mediaData))
            return error;
    // The caller's movie is replaced only now, so after any failure it is still the old one.
    result = std::move(movie);
    return MP4ErrNone;
}

}  // namespace

MP4Err MP4MovieOpenWithDataSource(
    std::unique_ptr<MP4Movie>& movie, const std::string& path, XStreamDataSource& source, uint32_t flags)
{
    auto opened = std::make_unique<MP4Movie>();
    if (const MP4Err error = MP4OpenFileMappingFromURL(path, opened->mapping))
        return error;
    // The mapping has to be opened first, as its size sets the limit of the stream.
    opened->inputStream = std::make_unique<MP4InputStream>(source, opened->mapping.size);
    return open(movie, std::move(opened), flags);
}

MP4Err MP4MovieOpenFromHandle(std::unique_ptr<MP4Movie>& movie, MP4Handle file, uint32_t flags)
{
    auto opened = std::make_unique<MP4Movie>();
    // The stream refers to these bytes without owning them, so they are moved into the movie
    // before it is created. As a member declared earlier, they are also destroyed after it.
    opened->openedBytes = std::move(file);
    opened->inputStream = std::make_unique<MP4InputStream>(opened->openedBytes);
    return open(movie, std::move(opened), flags);
}
