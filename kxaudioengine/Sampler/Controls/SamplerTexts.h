// The values of the sampler's controls as texts. From the host's thread.
#pragma once

#include <string>

#include "kxaudioengine/Sampler/Controls/SamplerValues.h"

inline namespace kxaudioengine {

struct SamplerTextStyle {
    bool isShort = false;       // for at most 12 characters
    bool hasSideChain = true;
};

}  // namespace kxaudioengine

// The text of a value of any control but those of the instrument and the options. An amount's text depends on where its
// slot's modulation goes.
std::string samplerValueText(const SamplerValues& values, int control, Long value, SamplerTextStyle style);
// "dB", "%" or so.
std::string samplerUnit(const SamplerValues& values, int control);
