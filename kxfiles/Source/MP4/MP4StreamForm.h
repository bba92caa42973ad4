// A movie in the form in which a player of MPEG-4 systems receives it: descriptors with all their streams, and samples
// as packets with time stamps.
#pragma once

#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"
#include "kxfiles/Source/MP4/MP4Movie.h"

// How the samples at that time of the media are decoded. Without a template, the configuration of the packets is the
// track's own, with explicit values in place of the one that is predefined for files.
MP4Err MP4MovieMakeTrackESDescriptor(const MP4Movie& movie, uint32_t trackID, int64_t mediaTime,
    const MP4SLConfig* slTemplate, std::unique_ptr<MP4ES_Descriptor>& descriptor);

// The movie's object descriptor, initial or not, with the ES descriptors of its tracks.
MP4Err MP4MovieGetInitialObjectDescriptor(const MP4Movie& movie, const MP4SLConfig* slTemplate, MP4Handle& descriptor);

// The sample at that time behind a header with the number of the packet, its time stamps and its length.
MP4Err MP4MediaGetSLPacketAtTime(
    MP4MediaAtom& media, uint8_t sequenceNumber, int64_t mediaTime, MP4Handle& packet, struct MP4Sample& sample);
