// Selects the device format with the most channels at the current sample rate.
#pragma once

#include <vector>

#include "kxaudioengine/Engine/EngineTypes.h"

class AudioDevice;

inline namespace kxaudioengine {

struct DeviceFormats {
    Long rate = 0;            // current sample rate of the devices
    std::vector<Long> rates;  // supported by the devices; never empty
};

}  // namespace kxaudioengine

// `input` may be null or the same device. Formats that cannot be set are left unchanged. Host thread, before a stream
// is opened.
DeviceFormats settleFormats(AudioDevice& output, AudioDevice* input);
