// The root of a movie's atoms, and its header.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4TrackAtoms.h"

class MP4MovieExtendsAtom;

// The root of what is written at once: the whole movie, or a fragment.
class MP4RootAtom : public MP4ContainerAtom {
public:
    using MP4ContainerAtom::MP4ContainerAtom;

    virtual MP4Err shiftChunkOffsets(MP4OffsetShifts shifts) = 0;
    virtual MP4Err updateDuration() = 0;
};

class MP4MovieHeaderAtom final : public MP4FullAtom {
public:
    MP4MovieHeaderAtom() : MP4FullAtom(bytes::fourCC("mvhd"), "movie header") {}

    // The next three fields are stored with 64 bits in version 1, else with 32.
    uint64_t creationTime = 0;
    uint64_t modificationTime = 0;
    uint64_t duration = 0;
    uint32_t timeScale = 0;                  // units per second
    uint32_t lx_preferredRate = 0x00010000;  // 16.16 fixed-point
    uint16_t lx_preferredVolume = 0x0100;    // 8.8 fixed-point
    std::array<uint8_t, 10> lx_reserved {};
    MP4Matrix lx_matrix = kUnityMatrix;
    uint32_t lx_previewTime = 0, lx_previewDuration = 0, lx_posterTime = 0;
    uint32_t lx_selectionTime = 0, lx_selectionDuration = 0, lx_currentTime = 0;
    uint32_t nextTrackID = 0;

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4MovieAtom final : public MP4RootAtom {
public:
    MP4MovieAtom() : MP4RootAtom(bytes::fourCC("moov"), "movie") {}

    MP4MovieHeaderAtom* movieHeader = nullptr;
    MP4ObjectDescriptorAtom* initialObjectDescriptor = nullptr;
    MP4UserDataAtom* userData = nullptr;
    MP4MovieExtendsAtom* movieExtends = nullptr;

    const std::vector<MP4TrackAtom*>& tracks() const { return m_tracks; }
    // Null if no track has that ID.
    MP4TrackAtom* findTrack(uint32_t trackID) const;
    // These create a track with the next unused ID, or with the given one.
    MP4Err newTrackWithNextID(uint32_t flags, MP4TrackAtom*& track);
    MP4Err newTrack(uint32_t flags, uint32_t trackID, MP4TrackAtom*& track);

    void setMovie(MP4Movie& movie);
    MP4Err setMediaDataAtom(const std::shared_ptr<MP4MediaDataAtom>& mediaData);

    MP4Err shiftChunkOffsets(MP4OffsetShifts shifts) override;
    // Updates all tracks, then the movie, which lasts as long as the longest track.
    MP4Err updateDuration() override;

private:
    MP4Err adopt(MP4Atom& child) override;

    std::vector<MP4TrackAtom*> m_tracks;
};
