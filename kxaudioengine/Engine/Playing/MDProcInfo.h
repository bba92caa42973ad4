// One stream's signal on its way through a block.
#pragma once

#include <array>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {
struct PlannedStream;
}  // namespace kxaudioengine

// A buffer for each channel slot; null where there is none.
using Channels = std::array<float*, kNumChannelSlots>;

inline bool hasSlot(TAudioBusFormat format, int slot) { return GetChannelIDBitMask(format) & 1U << slot; }

struct MDProcInfo {
    TAudioBusFormat format = kBusUnknown;  // kBusUnknown: silence
    Channels channels {};  // at the block's first frame. Those of the format hold sound; a null one is silent
    const PlannedStream* source = nullptr;      // whose signal it is
    const PlannedStream* sourceTwin = nullptr;  // the right half of a pair; else the same
};
