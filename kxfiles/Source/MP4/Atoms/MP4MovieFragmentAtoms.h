// Movie fragments: the atoms that contain the fragments of the tracks.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4FragmentAtoms.h"
#include "kxfiles/Source/MP4/Atoms/MP4MovieAtoms.h"

class MP4MovieFragmentAtom;

class MP4MovieExtendsAtom final : public MP4ContainerAtom {
public:
    MP4MovieExtendsAtom() : MP4ContainerAtom(bytes::fourCC("mvex"), "movie extends") {}

    // Null if there is none for the track.
    MP4TrackExtendsAtom* findTrackExtends(uint32_t trackID) const;

    // ---- Offered: Corvina does not call these ----

    // Makes each track's current sample description its default.
    MP4Err refreshDefaults(const MP4MovieAtom& movie);
    // Adds a track fragment for each track to a new movie fragment. It receives the track's samples from now on.
    MP4Err createTrackFragments(
        MP4MovieFragmentAtom& fragment, const MP4MovieAtom& movie, const std::shared_ptr<MP4MediaDataAtom>& mediaData);

private:
    MP4Err adopt(MP4Atom& child) override;

    std::vector<MP4TrackExtendsAtom*> m_trackExtends;
};

class MP4MovieFragmentHeaderAtom final : public MP4FullAtom {
public:
    explicit MP4MovieFragmentHeaderAtom(uint32_t number = 0)
        : MP4FullAtom(bytes::fourCC("mfhd"), "movie fragment header"), sequence_number(number)
    {
    }

    uint32_t sequence_number;  // from 1 on

private:
    void codeFields(MP4Coder& coder) override { coder.field(sequence_number, "sequence_number"); }
};

class MP4MovieFragmentAtom final : public MP4RootAtom {
public:
    MP4MovieFragmentAtom() : MP4RootAtom(bytes::fourCC("moof"), "movie fragment") {}

    MP4MovieFragmentHeaderAtom* fragmentHeader = nullptr;

    MP4Err shiftChunkOffsets(MP4OffsetShifts shifts) override;
    MP4Err updateDuration() override { return MP4ErrNone; }
    // Adds the samples of a parsed fragment to the movie's tracks.
    MP4Err mergeIntoMovie(MP4MovieAtom& movie);

private:
    MP4Err adopt(MP4Atom& child) override;
    static MP4Err mergeTrackFragment(MP4TrackFragmentAtom& fragment, MP4TrackAtom& track);

    std::vector<MP4TrackFragmentAtom*> m_trackFragments;
};
