/*
 * Codes the track header and the references to other tracks, and gives a track direct access to
 * its child atoms. adopt() files a child under the member for its type; the other track methods
 * work through these members, which are null while the child is absent. updateDuration() needs a
 * track header and a media header, so it comes after those atoms.
 */
#include "kxfiles/Source/MP4/Atoms/MP4TrackAtoms.h"

using bytes::fourCC;

void MP4TrackHeaderAtom::codeFields(MP4Coder& coder)
{
    const bool isWide = version == 1;
    coder.field(creationTime, isWide, "creationTime");
    coder.field(modificationTime, isWide, "modificationTime");
    coder.field(trackID, "trackID");
    coder.field(lx_reserved1, "lx_reserved1");
    coder.field(duration, isWide, "duration");
    coder.data(lx_reserved2, "lx_reserved2");
    coder.field(lx_layer, "lx_layer");
    coder.field(lx_alternateGroup, "lx_alternateGroup");
    coder.field(lx_volume, "lx_volume");
    coder.field(lx_reserved3, "lx_reserved3");
    for (auto& value : lx_matrix)
        coder.field(value, "lx_matrix");
    coder.field(lx_trackWidth, "lx_trackWidth");
    coder.field(lx_trackHeight, "lx_trackHeight");
}

// ---- References

void MP4TrackReferenceTypeAtom::code(MP4Coder& coder)
{
    // No count is stored: when reading, the bytes left give it, so 12 bytes make 3 IDs.
    coder.table(trackIDs, coder.isReading() ? coder.left() / sizeof(uint32_t) : 0);
}

uint32_t MP4TrackReferenceTypeAtom::addTrackID(uint32_t trackID)
{
    if (trackID == 0)
        return 0;
    // Kept as an index, as push_back() may invalidate iterators. With the IDs 5 and 9, adding 9
    // returns 2, and adding 7 appends it and returns 3.
    const auto place = std::ranges::find(trackIDs, trackID) - trackIDs.begin();
    if (place == std::ssize(trackIDs))
        trackIDs.push_back(trackID);
    return uint32_t(place + 1);
}

MP4TrackReferenceTypeAtom* MP4TrackReferenceAtom::findReference(uint32_t referenceType) const
{
    const auto found = std::ranges::find(children(), referenceType, [](const auto& child) { return child->type; });
    return found == children().end() ? nullptr : dynamic_cast<MP4TrackReferenceTypeAtom*>(found->get());
}

MP4TrackReferenceTypeAtom& MP4TrackReferenceAtom::requireReference(uint32_t referenceType)
{
    if (auto* const found = findReference(referenceType))
        return *found;
    auto made = std::make_unique<MP4TrackReferenceTypeAtom>(referenceType);
    // Taken before the move; the atom keeps its address when its owner changes.
    auto& reference = *made;
    addAtom(std::move(made));
    return reference;
}

// ---- Track

MP4Err MP4TrackAtom::adopt(MP4Atom& child)
{
    switch (child.type) {
    case fourCC("tkhd"): return place(trackHeaderAtom, child);
    case fourCC("edts"): return place(editAtom, child);
    case fourCC("tref"): return place(trackReferenceAtom, child);
    case fourCC("udta"): return place(userDataAtom, child);
    case fourCC("mdia"):
        if (const MP4Err error = place(mediaAtom, child))
            return error;
        // Set only once the child has been accepted as the track's media.
        mediaAtom->track = this;
        return MP4ErrNone;
    default: return MP4ErrNone;
    }
}

MP4Err MP4TrackAtom::newMedia(
    uint32_t handlerType, uint32_t timeScale, const std::string& location, MP4MediaAtom*& media)
{
    if (mediaAtom)
        return MP4ErrMalformed;
    auto made = std::make_unique<MP4MediaAtom>();
    media = made.get();
    // The media is added only after its setup has succeeded.
    const MP4Err error = made->setupMedia(*this, handlerType, timeScale, location);
    return error != MP4ErrNone ? error : addAtom(std::move(made));
}

MP4Err MP4TrackAtom::updateDuration(uint32_t movieTimeScale)
{
    if (!trackHeaderAtom || !mediaAtom || !mediaAtom->mediaHeader)
        return MP4ErrNotFound;
    // A total of 0 counts as no edits, so the media's duration is used.
    if (const uint32_t edited = editAtom ? editAtom->getTotalDuration() : 0) {
        trackHeaderAtom->duration = edited;
        return MP4ErrNone;
    }
    const auto& media = *mediaAtom->mediaHeader;
    if (media.timeScale == 0)
        return MP4ErrBadArgument;
    // The product of two 32-bit factors fits in 64 bits. A media duration of 90000 at scale 30000
    // becomes 1800 at a movie scale of 600; fractions are cut off.
    trackHeaderAtom->duration = uint32_t(uint64_t(uint32_t(media.duration)) * movieTimeScale / media.timeScale);
    return MP4ErrNone;
}

MP4EditListAtom& MP4TrackAtom::requireEditList()
{
    auto& edits = require(editAtom);
    return edits.require(edits.editList);
}
