// Brings a device to the best format that it has at its present rate: the one with the most channels.
#pragma once

#include <vector>

#include "kxaudioengine/Engine/EngineTypes.h"

class AudioDevice;

inline namespace kxaudioengine {

struct DeviceFormats {
    Long rate = 0;            // at which the devices run now
    std::vector<Long> rates;  // that they can have; never empty
};

}  // namespace kxaudioengine

// `input` may be null, or the same device. What cannot be set stays as it is. Host's thread, before a stream is open.
DeviceFormats settleFormats(AudioDevice& output, AudioDevice* input);
