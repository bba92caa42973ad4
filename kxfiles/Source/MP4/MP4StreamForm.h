// Converts a movie to the form in which players of MPEG-4 systems receive it: descriptors with all their streams, and
// samples as packets with time stamps.
#pragma once

#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"
#include "kxfiles/Source/MP4/MP4Movie.h"

// Describes how to decode the samples at that media time. Without a template, uses the track's packet configuration, in
// which the predefined configuration for files is replaced by explicit values.
MP4Err MP4MovieMakeTrackESDescriptor(const MP4Movie& movie, uint32_t trackID, int64_t mediaTime,
    const MP4SLConfig* slTemplate, std::unique_ptr<MP4ES_Descriptor>& descriptor);

// ---- Offered: Corvina does not call these ----

// The movie's object descriptor, initial or not, with the ES descriptors of its tracks.
MP4Err MP4MovieGetInitialObjectDescriptor(const MP4Movie& movie, const MP4SLConfig* slTemplate, MP4Handle& descriptor);

// Returns the sample at that time, preceded by a header with packet number, time stamps and length.
MP4Err MP4MediaGetSLPacketAtTime(
    MP4MediaAtom& media, uint8_t sequenceNumber, int64_t mediaTime, MP4Handle& packet, struct MP4Sample& sample);
