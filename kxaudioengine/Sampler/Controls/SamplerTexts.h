// Formats control values as text. Host thread.
#pragma once

#include <string>

#include "kxaudioengine/Sampler/Controls/SamplerValues.h"

inline namespace kxaudioengine {

struct SamplerTextStyle {
    bool isShort = false;       // for at most 12 characters
    bool hasSideChain = true;
};

}  // namespace kxaudioengine

// Formats the value of any control except the instrument and options controls. The text of a slot's amount depends on
// its modulation destination.
std::string samplerValueText(const SamplerValues& values, int control, Long value, SamplerTextStyle style);
// "dB", "%" or so.
std::string samplerUnit(const SamplerValues& values, int control);
