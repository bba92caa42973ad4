// The low-latency mode (kPrefLowLatency). What is played live must not take longer than the host's limit: such streams
// leave out their own slow plug-ins, and go past those of the streams that they feed. Where these belong to an output,
// they join its signal behind them. Their sends are silent, unless the host wants them.
#pragma once

#include "kxaudioengine/Engine/Routing/PlanWriter.h"

inline namespace kxaudioengine {

struct LowLatencyChanges {
    bool ofOffsets = false;  // some streams play sooner or later than before
    bool ofPlugIns = false;  // and so do plug-ins within a stream
};

}  // namespace kxaudioengine

// Changes the ways in the graph, once its levels and latencies are known. `totalDelay` is the delay by plug-ins.
LowLatencyChanges shortenLiveWays(EngineParts& parts, RoutingGraph& graph, const RoutingLevels& levels,
                                  Long totalDelay);

// Takes back what the mode has set, for when it has ended.
void endLowLatency(RoutingGraph& graph);
