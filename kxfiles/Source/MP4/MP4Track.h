// Operations on a track of a movie: its media, its edits, its references to other tracks, and new sample descriptions
// for it.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4TrackAtoms.h"
#include "kxfiles/Source/MP4/MP4Media.h"

// ---- The media

MP4Err MP4TrackGetMedia(const MP4TrackAtom& track, MP4MediaAtom*& media);
// If there is a location, the samples are in that other file.
MP4Err MP4TrackNewMedia(MP4TrackAtom& track, MP4MediaAtom*& media, uint32_t handlerType, uint32_t timeScale,
    const std::string& location = {});
// Adds a part of the media to what the track plays. Pass -1 as `trackStart` for the end; another start is possible only
// in a track without edits, and puts silence before the part. A track that plays all its media from the start needs no
// edit. The duration is in units of the media; the rate is 0 or 1.
MP4Err MP4TrackInsertMedia(MP4TrackAtom& track, int32_t trackStart, int32_t mediaTime, uint64_t duration, int32_t rate);
// Adds the track to the movie's object descriptor.
MP4Err MP4TrackAddToMovieIOD(const MP4TrackAtom& track);

// ---- References, which count from 1

MP4Err MP4TrackAddReference(MP4TrackAtom& track, uint32_t trackID, uint32_t referenceType, uint32_t& index);
// Null if there is none of that type.
MP4TrackReferenceTypeAtom* MP4TrackGetReferenceAtom(const MP4TrackAtom& track, uint32_t referenceType);

// ---- Sample descriptions, as a file has them

// For MP4MediaAddSamples(). Here the decoder-specific info has its tag and size.
MP4Err MP4TrackNewSampleDescription(MP4TrackAtom& track, MP4Handle& description, uint16_t dataReferenceIndex,
    const MP4DecoderSettings& settings, uint32_t clockTrackID = 0);

// ---- Offered: Corvina does not call these ----

// 0 if the track has no header.
uint32_t MP4TrackGetID(const MP4TrackAtom& track);

MP4Err MP4TrackGetDuration(MP4TrackAtom& track, uint64_t& duration);
// Silence before the track begins, in units of the movie.
MP4Err MP4TrackSetStartOffset(MP4TrackAtom& track, uint32_t offset);
// Fails with MP4ErrFailed if the track has no edits.
MP4Err MP4TrackGetEditDurations(const MP4TrackAtom& track, uint32_t& total, uint32_t& initialEmpty);
MP4Err MP4TrackGetEditRate(const MP4TrackAtom& track, uint64_t movieTime, uint32_t& rate);
// `mediaTime` is -1 if no media plays then. Time is converted in whole seconds.
MP4Err MP4TrackMovieTimeToMediaTime(const MP4TrackAtom& track, uint64_t movieTime, int64_t& mediaTime);
uint32_t MP4TrackGetReferenceCount(const MP4TrackAtom& track, uint32_t referenceType);
MP4Err MP4TrackGetReferencedTrack(
    const MP4TrackAtom& track, uint32_t referenceType, uint32_t index, MP4TrackAtom*& referenced);

MP4UserDataAtom& MP4TrackGetUserData(MP4TrackAtom& track);
MP4Err MP4TrackSetMatrix(MP4TrackAtom& track, const MP4Matrix& matrix = kUnityMatrix);
// The values of most samples in the track's fragments.
MP4Err MP4TrackSetFragmentDefaults(
    MP4TrackAtom& track, uint32_t duration, uint32_t size, bool isSync, uint32_t paddingBits);
MP4Err MP4SetSampleDescriptionPriority(MP4Handle& description, uint8_t priority);
MP4Err MP4AddDescriptorToSampleDescription(MP4Handle& description, const MP4Handle& descriptor);
MP4Err MP4SetVisualSampleDescriptionSize(MP4Handle& description, uint16_t width, uint16_t height);
// Removes the 'esds' atom unless it is an MPEG-4 type.
MP4Err MP4SetSampleDescriptionType(MP4Handle& description, uint32_t type);
