// The hardware gain of one device input, from 0 to 10000 as in the host's controls. Host thread.
#pragma once

#include <cstdint>

#include "kxaudioengine/Engine/EngineTypes.h"

class AudioDevice;

inline namespace kxaudioengine {

struct InputGain {
    AudioDevice& device;
    uint32_t channel;
    bool isDuet;  // uses vendor-specific properties for its microphone inputs

    bool exists() const;
    Long value() const;
    // The range from minimum to maximum gain, in units of 0.5 dB; 0: unknown.
    Long range() const;
    // 0, or an error.
    Long set(Long value) const;
};

}  // namespace kxaudioengine
