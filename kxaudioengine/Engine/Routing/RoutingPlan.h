// The real-time threads' work plan: for every level the streams to process, in order, with their plug-ins, destinations
// and delay lines. Plans are immutable: the routing compiler publishes a new one after every change. Apart from the
// plan, real-time threads only read the atomic members of streams, plug-ins and the engine.
//
// The plan owns everything that it points to, so it stays valid during a pass.
#pragma once

#include <array>
#include <atomic>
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
    std::array<const PlannedStream*, 4> deviceStreams {};  // device streams that the plug-in accesses directly
    MDDelayLine* bypassDelay = nullptr;  // delays the signal while the plug-in is bypassed
    // bit i: output channel i feeds another stream and is not mixed into the main output
    uint64_t extraOutputExclude = 3;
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

    // True if the stream is in the plan. If other streams only read its memory, it is in no level.
    bool active = false;
    eProcessLevel level {};
    bool isInLoop = false;  // hears itself through other streams
    Long delayOffset = 0;   // 0; negative (some live blocks) for streams in a feedback loop

    ChannelMemory* memory = nullptr;
    ChannelMemory* memoryRight = nullptr;  // for an aux fed by an instrument's extra output: the right channel
    const PlannedStream* input = nullptr;
    const PlannedStream* linked = nullptr;     // right stream of a stereo pair
    const PlannedStream* neighbour = nullptr;  // next stream of the same kind
    const PlannedStream* sideChain = nullptr;  // first side chain of its plug-ins
    const PlannedStream* mirror = nullptr;     // for outputs 0 and 1: the output that mirrors them

    std::vector<PlannedPlug> chain;
    MDPlug* panPlug = nullptr;
    MDPlug* bouncePlug = nullptr;
    std::vector<PlannedDestination> destinations;
    MDDelayLine* alignment = nullptr;  // outputs: compensates the latency of the slowest output

    // Settings at the time of compilation.
    bool enabled = false;
    bool recordEnabled = false;
    Long monitor = 0;
    TChannelMode channelMode {};
    FreezeState freezeState {};
    TAudioBusFormat channelFormat = kBusMono;

    // Latencies in frames.
    Long plugLatency = 0;
    Long upstreamDelay = 0;
    Long timeOffset = 0;        // how far the stream's input runs ahead of the output
};

struct RoutingPlan {
    // Unlike its address, no other plan has this number.
    const uint64_t number = ++s_lastNumber;

    // All streams of the engine, in processing order. Their addresses are valid as long as the plan.
    std::vector<PlannedStream> streams;

    std::array<std::vector<const PlannedStream*>, kNumLevels> levels;
    std::array<std::vector<const PlannedStream*>, kNumStreamKinds> ofKind;  // by index
    std::vector<const PlannedStream*> fileReaders;
    // By level: auxes without a source, whose plug-in can start to play by itself.
    std::array<std::vector<const PlannedStream*>, kNumLevels> selfStarters;

    // Streams of the surround channels; null: not assigned.
    std::array<const PlannedStream*, kNumChannelSlots> surroundOutputs {};
    std::array<const PlannedStream*, kNumChannelSlots> surroundInputs {};
    const PlannedStream* surroundInput = nullptr;  // stands for all surroundInputs when used as a stream's input

    // The bus through which live streams bypass a time-stretching plug-in on the outputs; null without one. Level 7
    // then runs in device time, all others in engine time.
    const PlannedStream* timeStretchBus = nullptr;

    bool deliversMirrors = false;
    Long totalDelay = 0;  // delay of live streams by plug-ins, in frames

    // Keeps everything alive that the plan points to.
    std::vector<std::shared_ptr<const void>> owned;

private:
    static inline std::atomic<uint64_t> s_lastNumber = 0;
};

// The last level that must be finished before the outputs can be played.
inline eProcessLevel lastLevel(const RoutingPlan& plan)
{
    return plan.timeStretchBus ? eProcessLevel(kDeviceLevel - 1) : kDeviceLevel;
}

}  // namespace kxaudioengine
