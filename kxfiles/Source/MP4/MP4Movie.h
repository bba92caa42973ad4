// An MPEG-4 movie, either opened from a file or created for writing. To write an audio file:
//
//     std::unique_ptr<MP4Movie> movie;
//     MP4TrackAtom* track = nullptr;
//     MP4MediaAtom* media = nullptr;
//     MP4MovieCreateM4A(movie, {.objectDescriptorID = 1});
//     MP4MovieNewTrack(*movie, MP4TrackAtom::kAudio, track);
//     MP4TrackNewMedia(*track, media, bytes::fourCC("soun"), 44100);
//     MP4MediaAddSamples(*media, batch, samples);                       // in MP4Media.h; as often as needed
//     MP4MediaEndEdits(*media);
//     MP4MovieWriteToDataSource(*movie, source);
//
// All operations return an MP4Err. A movie is used by one thread at a time. In memory, chunk offsets are relative to
// the start of the samples, not of the file.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4FileTypeAtoms.h"
#include "kxfiles/Source/MP4/Atoms/MP4MovieFragmentAtoms.h"
#include "kxfiles/Source/MP4/MP4FileMapping.h"

class MP4Movie {
public:
    // How the movie was created. The last two cannot be written in fragments.
    enum class Mode { Opened = 0, Created = 1, JPEG2000 = 3, LX = 4, Mobile = 5 };

    MP4Movie() = default;
    MP4Movie(const MP4Movie&) = delete;

    Mode mode = Mode::Opened;

    // For opened movies. Declared before the atoms, which read through it.
    MP4FileMapping mapping;
    MP4Handle openedBytes;
    std::unique_ptr<MP4InputStream> inputStream;

    std::unique_ptr<MP4FileTypeAtom> fileType;
    std::unique_ptr<MP4JPEG2000SignatureAtom> jp2Signature;
    std::unique_ptr<MP4JPEG2000HeaderAtom> jp2Header;
    std::shared_ptr<MP4MediaDataAtom> mediaData;       // null if the file has no samples
    std::shared_ptr<MP4MediaDataHandler> dataHandler;  // for a new movie

    std::unique_ptr<MP4MovieAtom> movieAtom;
    // The fragment that is being written. Everything before it is in `output`.
    std::unique_ptr<MP4MovieFragmentAtom> currentFragment;
    MP4Handle output;

    MP4RootAtom& root() const { return currentFragment ? static_cast<MP4RootAtom&>(*currentFragment) : *movieAtom; }
};

// ---- Opening

enum MP4OpenFlags : uint32_t {
    kMP4Debug = 1,        // prints what is parsed
    kMP4NoMediaData = 2,  // reads only the tables
    kMP4AnyContent = 4,   // accepts movies with chapters, pictures and unknown atoms
};

// The data source must outlive the movie.
MP4Err MP4MovieOpenWithDataSource(
    std::unique_ptr<MP4Movie>& movie, const std::string& path, XStreamDataSource& source, uint32_t flags);

// ---- Creating

struct MP4Profiles {
    uint16_t objectDescriptorID = 0;  // 0: the movie gets no object descriptor
    uint8_t OD = 0xFF;
    uint8_t scene = 0xFF;
    uint8_t audio = 1;
    uint8_t visual = 0xFF;
    uint8_t graphics = 0xFF;
};

MP4Err MP4MovieCreate(std::unique_ptr<MP4Movie>& movie, const MP4Profiles& profiles);
MP4Err MP4MovieCreateM4A(std::unique_ptr<MP4Movie>& movie, const MP4Profiles& profiles);

// ---- Writing

MP4Err MP4MovieWriteToHandle(MP4Movie& movie, MP4Handle& file);
MP4Err MP4MovieWriteToDataSource(MP4Movie& movie, XStreamDataSource& source);

// ---- Tracks, which count from 1

uint32_t MP4MovieGetTrackCount(const MP4Movie& movie);
MP4Err MP4MovieGetIndexedTrack(const MP4Movie& movie, uint32_t index, MP4TrackAtom*& track);
MP4Err MP4MovieGetTrackByID(const MP4Movie& movie, uint32_t trackID, MP4TrackAtom*& track);
MP4Err MP4MovieNewTrack(MP4Movie& movie, uint32_t flags, MP4TrackAtom*& track);

// ---- The header and the object descriptor

MP4Err MP4MovieGetTimeScale(const MP4Movie& movie, uint32_t& timeScale);
MP4Err MP4MovieAddTrackToIOD(MP4Movie& movie, const MP4TrackAtom& track);

// ---- Offered: Corvina does not call these ----

MP4Err MP4MovieOpenFromHandle(std::unique_ptr<MP4Movie>& movie, MP4Handle file, uint32_t flags);
MP4Err MP4MovieCreateMJ2(std::unique_ptr<MP4Movie>& movie);
MP4Err MP4MovieCreateLX(std::unique_ptr<MP4Movie>& movie);
// For the releases 4 to 6 of the format for mobile phones.
MP4Err MP4MovieCreate3GPP(std::unique_ptr<MP4Movie>& movie, int release);
// Completes the current part of the movie; all further samples belong to a new fragment. First set the defaults of each
// track (MP4TrackSetFragmentDefaults).
MP4Err MP4MovieStartFragment(MP4Movie& movie);
MP4Err MP4MovieNewTrackWithID(MP4Movie& movie, uint32_t flags, uint32_t trackID, MP4TrackAtom*& track);
MP4Err MP4MovieGetDuration(MP4Movie& movie, uint64_t& duration);
MP4Err MP4MovieSetMatrix(MP4Movie& movie, const MP4Matrix& matrix = kUnityMatrix);
// Fails for types of descriptors that an object descriptor always contains.
MP4Err MP4MovieAddDescriptorToIOD(MP4Movie& movie, const MP4Handle& descriptor);

// User data. Items of a type count from 1.
MP4Err MP4MovieAddUserDataItem(MP4Movie& movie, uint32_t type, std::span<const uint8_t> data);
MP4Err MP4MovieGetUserDataItem(const MP4Movie& movie, uint32_t type, uint32_t index, MP4Handle& data);
MP4Err MP4MovieGetUserDataTypeCount(const MP4Movie& movie, uint32_t& count);
MP4Err MP4MovieGetUserDataEntryCount(const MP4Movie& movie, uint32_t type, uint32_t& count);
