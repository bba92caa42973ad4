// What a plug-in gets to process: its input and output buses. A bus has one pointer for each channel slot of its
// format; null is a channel that is not there.
#pragma once

#include <array>

#include "kxaudioengine/Engine/EngineTypes.h"

struct MDPlugBus {
    TAudioBusFormat format = kBusUnknown;
    float** channels = nullptr;
};

struct MDPlugInputBusList {
    Long numBuses = 0;      // 0 to 2
    bool converted = false;  // the stream's signal had another format
    std::array<MDPlugBus, 2> buses;  // the stream's signal and the side chain
    Long inputPosition = 0;  // where the block lies in the memory of the device's input streams
};

struct MDPlugOutputBusList {
    Long numBuses = 0;
    std::array<MDPlugBus, 16> buses;
};
