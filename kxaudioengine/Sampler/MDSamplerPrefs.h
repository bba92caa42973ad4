// The host's preferences for the sampler. Without an object, every question counts as answered 0. Asked on the host's
// thread, except those marked "playing".
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class MDSamplerPrefs {
public:
    virtual ~MDSamplerPrefs() = default;

    // Loading samples.
    virtual Long KeepSamplesAsFloat() { return 0; }       // not 0: converted when loaded, so that playing need not
    virtual Long GetRootKeySource() { return 0; }         // 0 to 3: where a sample's root key comes from
    virtual Long GetRootKeyNamePosition() { return 0; }   // its place in the file's name, from 1; 0: none

    // Streaming from disk.
    virtual Long IsDiskStreamingEnabled() { return 0; }
    virtual Long GetDiskBufferSize() { return 0; }        // 1 to 4
    virtual Long GetDiskBufferCount() { return 0; }       // 1 to 4

    // Playing.
    virtual Long GetResamplingQuality() { return 0; }
    virtual char GetVelocityCurve() { return 0; }
    virtual Long UseNoteOnVelocityForRelease() { return 0; }  // playing

    // A MIDI message that steps to the previous or next instrument: the high half of its status, and its first data
    // byte. Status 0 is none. Playing.
    struct Trigger {
        uint8_t status = 0;
        uint8_t data1 = 0;
    };
    virtual Trigger GetPrevInstrumentTrigger() { return {}; }
    virtual Trigger GetNextInstrumentTrigger() { return {}; }
};
