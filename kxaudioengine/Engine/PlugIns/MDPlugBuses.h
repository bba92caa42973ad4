// The input and output buses that a plug-in processes. A bus has one pointer for each channel slot of its format; null:
// no such channel.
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
    bool converted = false;  // the stream's signal was converted from another format
    std::array<MDPlugBus, 2> buses;  // the stream's signal and the side chain
    // For built-in plug-ins: the level's current block, and the device streams from MDPlug::GetUsedIOStreams.
    const ProcessBlock* block = nullptr;
    std::array<const PlannedStream*, 4> deviceStreams {};
};

constexpr int kMaxOutputChannels = 41;  // channel slots of all output buses together

struct MDPlugOutputBusList {
    Long numBuses = 0;
    std::array<MDPlugBus, 16> buses;
};
