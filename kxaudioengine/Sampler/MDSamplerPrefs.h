// The host's preferences for the sampler. Optional: without an instance all values are 0. Called on the host thread,
// except those marked "playing", which are called on real-time threads.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class MDSamplerPrefs {
public:
    virtual ~MDSamplerPrefs() = default;

    // Loading samples.
    virtual Long KeepSamplesAsFloat() { return 0; }       // not 0: convert samples to float when loading them
    virtual Long GetRootKeySource() { return 0; }         // 0 to 3: source of a sample's root key
    virtual Long GetRootKeyNamePosition() { return 0; }   // position of the key in the file name, from 1; 0: none

    // Streaming from disk.
    virtual Long IsDiskStreamingEnabled() { return 0; }
    virtual Long GetDiskBufferSize() { return 0; }  // 1 to 4

    // Playing.
    virtual char GetVelocityCurve() { return 0; }
    virtual Long UseNoteOnVelocityForRelease() { return 0; }  // playing

    // A MIDI message that selects the previous or next instrument: upper 4 bits of its status, and its first data byte.
    // Status 0: none. Playing.
    struct Trigger {
        uint8_t status = 0;
        uint8_t data1 = 0;
    };
    virtual Trigger GetPrevInstrumentTrigger() { return {}; }
    virtual Trigger GetNextInstrumentTrigger() { return {}; }

    // ---- Offered: Corvina does not call these ----

    virtual Long GetDiskBufferCount() { return 0; }  // 1 to 4
    virtual Long GetResamplingQuality() { return 0; }
};
