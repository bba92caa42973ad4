// A track as the host sees it. Host's thread. What a track does not replace does nothing and returns 0.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class CDriverTrack {
public:
    virtual ~CDriverTrack() = default;

    // What the play and the record feeder get for this track.
    virtual int SetFeederValue(void*) { return 0; }
    virtual int SetRecordFeederValue(void*) { return 0; }
    virtual int SetVolume(Long) { return 0; }
    // Pan from 0 to 127, 64 the centre. Law 0 is a balance, 1 keeps the power, 2 the same with an untouched centre.
    virtual int SetPan(Long, char) { return 0; }
    virtual int SetChannelMode(Long) { return 0; }
    // Bits for the channels that the track is to carry.
    virtual void SetChannelIDMask(Long) {}
};
