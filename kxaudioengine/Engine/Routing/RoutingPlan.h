// What the real-time threads do: for every level the streams to process, in order, with their plug-ins, destinations
// and delay lines. The routing compiler makes a new plan after every change and publishes it; a plan never changes.
// Beside it real-time threads read only the shared words of streams, plug-ins and the engine.
//
// Whoever holds a pass finds everything that the plan points to alive: it owns it.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/EngineTypes.h"

class MDDelayLine;
class MDPlug;
class MDStream;
struct MDVolume;

inline namespace kxaudioengine {
class ChannelMemory;
}  // namespace kxaudioengine

inline namespace kxaudioengine {

struct PlannedStream;

struct PlannedPlug {
    MDPlug* plug = nullptr;
    const PlannedStream* sideChain = nullptr;
    std::array<const PlannedStream*, 4> deviceStreams {};  // that it reads or writes by itself
    MDDelayLine* bypassDelay = nullptr;  // the signal's way past the plug-in while it is bypassed
    uint64_t extraOutputExclude = 3;     // bit i: a stream hears output channel i; the main output does not get it
};

struct PlannedDestination {
    const PlannedStream* first = nullptr;
    const PlannedStream* second = nullptr;  // equal to the first for a single destination
    MDVolume* volume = nullptr;
    MDDelayLine* delay = nullptr;
    bool postPan = false;
};

struct PlannedStream {
    MDStream* stream = nullptr;
    StreamKind kind {};
    Long index = 0;

    // In the plan at all, and in no level when only others read its memory.
    bool active = false;
    eProcessLevel level {};
    Long delayOffset = 0;   // 0, or minus some live blocks for a stream in a feedback loop

    ChannelMemory* memory = nullptr;
    ChannelMemory* memoryRight = nullptr;  // an aux on an instrument's extra output: the channel after it
    const PlannedStream* input = nullptr;
    const PlannedStream* linked = nullptr;     // the right half of a pair
    const PlannedStream* neighbour = nullptr;  // the next of its kind
    const PlannedStream* sideChain = nullptr;  // the first side chain of its plug-ins
    const PlannedStream* mirror = nullptr;     // outputs 0 and 1: the output that repeats them

    std::vector<PlannedPlug> chain;
    MDPlug* panPlug = nullptr;
    MDPlug* bouncePlug = nullptr;
    std::vector<PlannedDestination> destinations;
    MDDelayLine* alignment = nullptr;  // outputs: waits for the slowest one

    // Settings as they were.
    bool enabled = false;
    bool recordEnabled = false;
    Long monitor = 0;
    TChannelMode channelMode {};
    FreezeState freezeState {};
    TAudioBusFormat channelFormat = kBusMono;

    // Latencies in frames.
    Long plugLatency = 0;
    Long upstreamDelay = 0;
    Long timeOffset = 0;        // how far ahead of the output the stream's input is made
};

struct RoutingPlan {
    // All streams of the engine, in the order of the signal. Their addresses hold as long as the plan.
    std::vector<PlannedStream> streams;

    std::array<std::vector<const PlannedStream*>, kNumLevels> levels;
    std::array<std::vector<const PlannedStream*>, kNumStreamKinds> ofKind;  // by index
    std::vector<const PlannedStream*> fileReaders;

    // Streams of the surround channels; null where none is assigned.
    std::array<const PlannedStream*, kNumChannelSlots> surroundOutputs {};
    std::array<const PlannedStream*, kNumChannelSlots> surroundInputs {};
    const PlannedStream* surroundInput = nullptr;  // as a stream's input: all of surroundInputs

    // While a plug-in on the outputs stretches the time: what live streams play goes past it, by this bus. Level 7 then
    // runs in the device's time, and all others in the engine's.
    const PlannedStream* timeStretchBus = nullptr;

    bool deliversMirrors = false;
    Long totalDelay = 0;  // frames from a live stream to the device, because of plug-ins

    // Keeps alive what the pointers above name.
    std::vector<std::shared_ptr<const void>> owned;
};

// The level that has to be done before the outputs can be heard.
inline eProcessLevel lastLevel(const RoutingPlan& plan)
{
    return plan.timeStretchBus ? eProcessLevel(kDeviceLevel - 1) : kDeviceLevel;
}

}  // namespace kxaudioengine
