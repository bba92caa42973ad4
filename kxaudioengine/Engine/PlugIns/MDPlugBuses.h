// What a plug-in gets to process: its input and output buses. A bus has one pointer for each channel slot of its
// format; null is a channel that is not there.
#pragma once

#include <array>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {
struct PlannedStream;
struct ProcessBlock;
}  // namespace kxaudioengine

struct MDPlugBus {
    TAudioBusFormat format = kBusUnknown;
    float** channels = nullptr;
};

struct MDPlugInputBusList {
    Long numBuses = 0;      // 0 to 2
    bool converted = false;  // the stream's signal had another format
    std::array<MDPlugBus, 2> buses;  // the stream's signal and the side chain
    // For the engine's own plug-ins: the frames at hand as a part of the level's work, and the device streams that they
    // have named in MDPlug::GetUsedIOStreams.
    const ProcessBlock* block = nullptr;
    std::array<const PlannedStream*, 4> deviceStreams {};
};

struct MDPlugOutputBusList {
    Long numBuses = 0;
    std::array<MDPlugBus, 16> buses;
};
