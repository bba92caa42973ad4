// Samples of an object descriptor stream are commands that name other streams: for a player by their ES descriptors, in
// a file by places in the track's 'mpod' reference. These translate them.
#pragma once

#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"

class MP4TrackAtom;
class MP4TrackReferenceTypeAtom;

// Converts samples for a file. Changes nothing on failure.
MP4Err MP4ReplaceESDescriptors(MP4TrackAtom& track, MP4Handle& accessUnit);

// Replaces positions in the reference by track IDs in the pointers of an ES or object descriptor.
MP4Err MP4ResolveIPMPPointerESIDs(MP4Descriptor& descriptor, const MP4TrackReferenceTypeAtom& reference);

// ---- Offered: Corvina does not call these ----

// The opposite, for a player: replaces the references to tracks by the descriptors that are valid at `mediaTime`. Their
// packet configuration is `slTemplate` or, if that is null, one with explicit values.
MP4Err MP4RewriteODCommands(const MP4TrackAtom& track, MP4Handle& accessUnit, int64_t mediaTime,
    const MP4TrackReferenceTypeAtom& reference, const MP4SLConfig* slTemplate);
