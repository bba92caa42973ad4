// The gain of one input of a device, as the host's controls show it: from 0 to 10000. Host's thread.
#pragma once

#include <cstdint>

#include "kxaudioengine/Engine/EngineTypes.h"

class AudioDevice;

inline namespace kxaudioengine {

struct InputGain {
    AudioDevice& device;
    uint32_t channel;
    bool isDuet;  // has properties of its own for its microphone inputs

    bool exists() const;
    Long value() const;
    // In half decibels from the softest to the loudest; 0 when it is not known.
    Long range() const;
    // 0, or an error.
    Long set(Long value) const;
};

}  // namespace kxaudioengine
