// One stream's signal on its way through a block.
#pragma once

#include <array>

#include "kxaudioengine/Engine/EngineTypes.h"

struct PlannedStream;

struct MDProcInfo {
    TAudioBusFormat format = kBusUnknown;  // kBusUnknown: silence
    std::array<float*, kNumChannelSlots> channels {};  // at the block's first frame; null: a silent channel
    const PlannedStream* source = nullptr;      // whose signal it is
    const PlannedStream* sourceTwin = nullptr;  // the right half of a pair; else the same
};
