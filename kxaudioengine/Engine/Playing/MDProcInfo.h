// The signal of a stream while a block is processed.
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
    Channels channels {};  // point to the block's first frame. Channels of the format contain sound; null means silence
    const PlannedStream* source = nullptr;      // the stream that this signal belongs to
    const PlannedStream* sourceTwin = nullptr;  // right stream of a stereo pair; otherwise the same stream
};
