// Creates new movies, and writes movies to files: first the type, then the tables, then the samples.
#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"
#include "kxfiles/Source/MP4/MP4Movie.h"
#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"

using bytes::fourCC;

namespace {

// Sets up what the creation functions share; the callers add only the mode, the brands and special
// atoms. It cannot report an error, so the functions that call it directly return success once
// they have passed their own checks.
std::unique_ptr<MP4Movie> makeMovie(MP4Movie::Mode mode, std::vector<uint32_t> brands)
{
    constexpr uint32_t kTimeScale = 600;
    auto movie = std::make_unique<MP4Movie>();
    movie->mode = mode;
    movie->movieAtom = std::make_unique<MP4MovieAtom>();
    auto& header = movie->movieAtom->require(movie->movieAtom->movieHeader);
    // Track IDs count from 1, because 0 stands for "no track" in references and in MP4TrackGetID.
    header.nextTrackID = 1;
    header.creationTime = header.modificationTime = MP4GetCurrentTime();
    header.timeScale = kTimeScale;
    movie->mediaData = std::make_shared<MP4MediaDataAtom>();
    // The handler works on the same media data atom that the movie holds, so the atom must exist
    // first. MP4TrackInsertMedia later gives this handler to media that have none.
    movie->dataHandler = std::make_shared<MP4MediaDataHandler>(movie->mediaData);
    movie->fileType = std::make_unique<MP4FileTypeAtom>(std::move(brands));
    return movie;
}

// One nonzero profile is enough to choose the initial object descriptor. With only `audio` set,
// for example, the other four levels are stored as 0. With all five at 0, a plain object
// descriptor with the tag for files is made, which has no profile fields to fill.
std::unique_ptr<MP4Descriptor> makeObjectDescriptor(const MP4Profiles& profiles)
{
    const bool hasProfiles = profiles.OD || profiles.scene || profiles.audio || profiles.visual || profiles.graphics;
    if (!hasProfiles) {
        auto descriptor = std::make_unique<MP4ObjectDescriptor>(mp4::kFileObjectDescriptorTag);
        descriptor->objectDescriptorID = profiles.objectDescriptorID;
        return descriptor;
    }
    auto descriptor = std::make_unique<MP4InitialObjectDescriptor>();
    descriptor->objectDescriptorID = profiles.objectDescriptorID;
    descriptor->OD_profileAndLevel = profiles.OD;
    descriptor->scene_profileAndLevel = profiles.scene;
    descriptor->audio_profileAndLevel = profiles.audio;
    descriptor->visual_profileAndLevel = profiles.visual;
    descriptor->graphics_profileAndLevel = profiles.graphics;
    return descriptor;
}

// An object descriptor ID of 0 means that the movie gets no descriptor, and the profiles are then
// ignored. `result` is assigned last, so the caller's pointer keeps its old movie if the
// descriptor is refused.
MP4Err create(std::unique_ptr<MP4Movie>& result, const MP4Profiles& profiles, std::vector<uint32_t> brands)
{
    auto movie = makeMovie(MP4Movie::Mode::Created, std::move(brands));
    if (profiles.objectDescriptorID != 0) {
        auto& atom = movie->movieAtom->require(movie->movieAtom->initialObjectDescriptor);
        if (const MP4Err error = atom.setDescriptor(makeObjectDescriptor(profiles)))
            return error;
    }
    result = std::move(movie);
    return MP4ErrNone;
}

// Whether the movie has no object descriptor, or one of a type that files can contain.
bool hasValidObjectDescriptor(const MP4Movie& movie)
{
    // Only movies in mode Created are checked. An atom that holds no descriptor fails the test,
    // since a dynamic_cast of null gives null.
    const auto* atom = movie.movieAtom->initialObjectDescriptor;
    return movie.mode != MP4Movie::Mode::Created || !atom
        || dynamic_cast<MP4ObjectDescriptor*>(atom->descriptor().get()) != nullptr;
}

// Appends the part of the movie that is being written. On failure, appends nothing.
MP4Err appendRoot(MP4Movie& movie, MP4Handle& file)
{
    auto& root = movie.root();
    // Comes before the sizes are computed and the atoms serialised, so that both work with the
    // current durations.
    if (const MP4Err error = root.updateDuration())
        return error;
    if (!hasValidObjectDescriptor(movie))
        return MP4ErrNotFound;

    // The list is in file order. The media data must stay last, because the offset calculation
    // below takes the final bytes of the file to be the sample data.
    std::vector<MP4Atom*> atoms;
    // The leading atoms belong at the start of the file only. Once a fragment is current, they are
    // already in the output, and just the fragment and its media data are appended.
    if (!movie.currentFragment)
        for (MP4Atom* atom :
            std::initializer_list<MP4Atom*> {movie.jp2Signature.get(), movie.fileType.get(), movie.jp2Header.get()})
            if (atom)
                atoms.push_back(atom);
    atoms.push_back(&root);
    if (movie.mediaData)
        atoms.push_back(movie.mediaData.get());
    // Counts from the start of the file, including what `file` already contains, so that positions
    // derived from it are absolute. computeSize must run for each atom here, because the writing
    // loop advances by `atom->size`.
    uint64_t size = file.size();
    for (auto* atom : atoms) {
        if (const MP4Err error = atom->computeSize())
            return error;
        size += atom->size;
    }
    // The whole file must fit 32-bit offsets. The check comes before the offsets or the file are
    // touched.
    if (size > UINT32_MAX)
        return MP4ErrSizeTooLarge;

    // While the movie is in memory, chunk offsets count from the start of the sample data; in the
    // file they count from its first byte. If the file has 1000 bytes, the root takes 500 and the
    // media data atom 2008, of which 2000 are samples, then `size` is 3508 and `dataStart` 1508. A
    // chunk at 40 is written as 1548, and `toMemory` turns 1548 back into 40.
    const uint64_t dataSize = movie.mediaData ? movie.mediaData->dataSize() : 0;
    const uint64_t dataStart = size - dataSize;
    const MP4OffsetShift toFile {0, dataSize, int64_t(dataStart)};
    const MP4OffsetShift toMemory {dataStart, dataStart + dataSize, -int64_t(dataStart)};
    if (const MP4Err error = root.shiftChunkOffsets({&toFile, 1}))
        return error;
    const size_t start = file.size();
    size_t position = start;
    file.resize(size_t(size));
    MP4Err error = MP4ErrNone;
    for (auto* atom : atoms) {
        // After a failure the remaining atoms are skipped, but control still reaches the lines
        // that cut the file back and restore the offsets.
        if (error == MP4ErrNone)
            error = atom->serialise(std::span(file).subspan(position));
        position += atom->size;
    }
    if (error != MP4ErrNone)
        file.resize(start);
    // Runs after success and failure alike: the atoms stay in use, and another write would
    // otherwise shift the offsets twice. An error from serialising takes precedence over one from
    // here.
    const MP4Err restored = root.shiftChunkOffsets({&toMemory, 1});
    return error != MP4ErrNone ? error : restored;
}

}  // namespace

// ---- Creating

MP4Err MP4MovieCreate(std::unique_ptr<MP4Movie>& movie, const MP4Profiles& profiles)
{
    return create(movie, profiles, {fourCC("mp42"), fourCC("isom")});
}

MP4Err MP4MovieCreateM4A(std::unique_ptr<MP4Movie>& movie, const MP4Profiles& profiles)
{
    return create(movie, profiles, {fourCC("M4A "), fourCC("mp42"), fourCC("isom")});
}

MP4Err MP4MovieCreateMJ2(std::unique_ptr<MP4Movie>& movie)
{
    movie = makeMovie(MP4Movie::Mode::JPEG2000, {fourCC("mjp2"), fourCC("isom")});
    // Its presence makes appendRoot write the signature ahead of the file type.
    movie->jp2Signature = std::make_unique<MP4JPEG2000SignatureAtom>();
    return MP4ErrNone;
}

MP4Err MP4MovieCreateLX(std::unique_ptr<MP4Movie>& movie)
{
    movie = makeMovie(MP4Movie::Mode::LX, {fourCC("lx  "), fourCC("isom")});
    return MP4ErrNone;
}

MP4Err MP4MovieCreate3GPP(std::unique_ptr<MP4Movie>& movie, int release)
{
    // Besides limiting the releases, this keeps the sum below within one digit: release 6 turns
    // '3gp0' into '3gp6'.
    if (release < 4 || release > 6)
        return MP4ErrUnsupported;
    movie = makeMovie(MP4Movie::Mode::Mobile, {fourCC("3gp0") + uint32_t(release), fourCC("isom")});
    return MP4ErrNone;
}

// ---- Writing

MP4Err MP4MovieWriteToHandle(MP4Movie& movie, MP4Handle& file)
{
    // Starts with the parts that MP4MovieStartFragment has already put into `movie.output`, then
    // adds the one still in progress.
    file = movie.output;
    return appendRoot(movie, file);
}

MP4Err MP4MovieWriteToDataSource(MP4Movie& movie, XStreamDataSource& source)
{
    MP4Handle file;
    uint32_t actual = 0;
    if (const MP4Err error = MP4MovieWriteToHandle(movie, file))
        return error;
    const MP4Err status = source.WriteBytes({.flags = kXStreamReadDirectly}, 0, file, actual);
    // A write that reports success but took fewer bytes than the file has counts as a failure. An
    // error of the source itself is passed on unchanged.
    return status == 0 && actual < file.size() ? MP4ErrShortData : status;
}

// Finishes the current part of the movie and opens the next. The first call writes the movie atom
// with the samples so far and opens fragment 1; the second writes fragment 1 and opens fragment 2.
MP4Err MP4MovieStartFragment(MP4Movie& movie)
{
    if (movie.mode == MP4Movie::Mode::LX || movie.mode == MP4Movie::Mode::Mobile)
        return MP4ErrUnsupported;
    auto* const extends = movie.movieAtom->movieExtends;
    const auto hasDefaults = [extends](const MP4TrackAtom* track) {
        return track->trackHeaderAtom && extends->findTrackExtends(track->trackHeaderAtom->trackID);
    };
    // Each track needs a header and an entry with defaults, as MP4TrackSetFragmentDefaults adds.
    // The test for null must come first, since the lambda dereferences `extends`.
    if (!extends || !std::ranges::all_of(movie.movieAtom->tracks(), hasDefaults))
        return MP4ErrBadArgument;
    // Only useful before the first fragment: afterwards the movie atom is already in the output,
    // and changed defaults would not reach it.
    if (const MP4Err error = movie.currentFragment ? MP4ErrNone : extends->refreshDefaults(*movie.movieAtom))
        return error;
    // Must precede the replacement of `mediaData` and `currentFragment` below, because it writes
    // exactly these.
    if (const MP4Err error = appendRoot(movie, movie.output))
        return error;

    const uint32_t number = movie.currentFragment ? movie.currentFragment->fragmentHeader->sequence_number + 1 : 1;
    auto fragment = std::make_unique<MP4MovieFragmentAtom>();
    fragment->addAtom(std::make_unique<MP4MovieFragmentHeaderAtom>(number));
    // A fresh atom lets the offsets of the new fragment's samples count from 0 again, as
    // appendRoot expects.
    movie.mediaData = std::make_shared<MP4MediaDataAtom>();
    // Redirect the tracks' samples to the new fragment before the old one is destroyed.
    const MP4Err error = extends->createTrackFragments(*fragment, *movie.movieAtom, movie.mediaData);
    movie.currentFragment = std::move(fragment);
    return error;
}
