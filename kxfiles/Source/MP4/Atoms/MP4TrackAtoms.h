// A track of a movie, with its header and its references to other tracks.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4EditAtoms.h"
#include "kxfiles/Source/MP4/Atoms/MP4MediaAtoms.h"
#include "kxfiles/Source/MP4/Atoms/MP4UserDataAtom.h"

class MP4Movie;

// Limit for the number of tracks, as they are searched linearly for each fragment.
constexpr size_t kMostTracks = 1000;

// The transformation matrix of pictures: a, b, u, c, d, v, x, y, w; u, v and w are 2.30 fixed-point, the others 16.16.
using MP4Matrix = std::array<uint32_t, 9>;
constexpr MP4Matrix kUnityMatrix = {0x00010000, 0, 0, 0, 0x00010000, 0, 0, 0, 0x40000000};

class MP4TrackHeaderAtom final : public MP4FullAtom {
public:
    static constexpr uint32_t kEnabled = 1;
    static constexpr uint32_t kInMovie = 2;
    static constexpr uint32_t kInPreview = 4;

    MP4TrackHeaderAtom() : MP4FullAtom(bytes::fourCC("tkhd"), "track header")
    {
        flags = kEnabled | kInMovie | kInPreview;
    }

    // The next three fields are stored with 64 bits in version 1, else with 32.
    uint64_t creationTime = 0;
    uint64_t modificationTime = 0;
    uint64_t duration = 0;
    uint32_t trackID = 0;
    uint32_t lx_reserved1 = 0;
    std::array<uint8_t, 8> lx_reserved2 {};
    uint16_t lx_layer = 0;
    uint16_t lx_alternateGroup = 0;
    uint16_t lx_volume = 0;  // 8.8 fixed-point
    uint16_t lx_reserved3 = 0;
    MP4Matrix lx_matrix = kUnityMatrix;
    uint32_t lx_trackWidth = 0;  // 16.16 fixed-point
    uint32_t lx_trackHeight = 0;

    bool isEnabled() const { return flags & kEnabled; }
    void setEnabled(bool isEnabled) { flags = isEnabled ? flags | kEnabled : flags & ~kEnabled; }

private:
    void codeFields(MP4Coder& coder) override;
};

// References to other tracks of one type, such as 'sync'.
class MP4TrackReferenceTypeAtom final : public MP4Atom {
public:
    explicit MP4TrackReferenceTypeAtom(uint32_t referenceType = 0) : MP4Atom(referenceType, "track reference type") {}

    std::vector<uint32_t> trackIDs;

    // Returns the position of the ID in the list, counted from 1. Adds it only once. ID 0 means no track and returns 0.
    uint32_t addTrackID(uint32_t trackID);

private:
    void code(MP4Coder& coder) override;
};

class MP4TrackReferenceAtom final : public MP4ContainerAtom {
public:
    MP4TrackReferenceAtom() : MP4ContainerAtom(bytes::fourCC("tref"), "track reference") {}

    // Null if there is none of that type.
    MP4TrackReferenceTypeAtom* findReference(uint32_t referenceType) const;
    MP4TrackReferenceTypeAtom& requireReference(uint32_t referenceType);
};

class MP4TrackAtom final : public MP4ContainerAtom {
public:
    // The type of media of a new track.
    enum Flags : uint32_t { kVisual = 2, kAudio = 4 };

    MP4TrackAtom() : MP4ContainerAtom(bytes::fourCC("trak"), "track") {}

    uint32_t newTrackFlags = 0;
    MP4Movie* movie = nullptr;
    std::shared_ptr<MP4MediaDataAtom> mediaData;  // receives the samples of a new movie

    MP4UserDataAtom* userDataAtom = nullptr;
    MP4TrackHeaderAtom* trackHeaderAtom = nullptr;
    MP4MediaAtom* mediaAtom = nullptr;
    MP4EditAtom* editAtom = nullptr;
    MP4TrackReferenceAtom* trackReferenceAtom = nullptr;

    // Fails if the track already has a media.
    MP4Err newMedia(uint32_t handlerType, uint32_t timeScale, const std::string& location, MP4MediaAtom*& media);
    // Sets the header's duration to that of the edits or, without edits, of the media.
    MP4Err updateDuration(uint32_t movieTimeScale);

    // Null if the track has no edits.
    const MP4EditListAtom* editList() const
    {
        return editAtom && editAtom->editList && !editAtom->editList->edits().empty() ? editAtom->editList : nullptr;
    }
    MP4EditListAtom& requireEditList();

private:
    MP4Err adopt(MP4Atom& child) override;
};
