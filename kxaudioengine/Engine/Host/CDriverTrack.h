// The host's interface to a track. Host thread. The default implementations do nothing and return 0.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class CDriverTrack {
public:
    virtual ~CDriverTrack() = default;

    // The value that is passed to the play and record feeders for this track.
    virtual int SetFeederValue(void*) { return 0; }
    virtual int SetRecordFeederValue(void*) { return 0; }
    virtual int SetVolume(Long) { return 0; }
    // Pan from 0 to 127; 64 is the centre. Pan law 0: balance; 1: constant power; 2: constant power with 0 dB in the
    // centre.
    virtual int SetPan(Long, char) { return 0; }
    virtual int SetChannelMode(Long) { return 0; }
    // Bit mask of the track's channels.
    virtual void SetChannelIDMask(Long) {}
};
