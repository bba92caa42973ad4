// The low-latency mode (kPrefLowLatency) keeps the latency of live streams below the host's limit. They bypass their
// own plug-ins with high latency, and are routed around those of the streams that they feed. If these are on an output,
// the live signal is mixed in after them. Sends of live streams are muted, unless the host wants them.
#pragma once

#include "kxaudioengine/Engine/Routing/PlanWriter.h"

inline namespace kxaudioengine {

struct LowLatencyChanges {
    bool ofOffsets = false;  // the time offsets of some streams have changed
    bool ofPlugIns = false;  // the latencies within some streams have changed
};

}  // namespace kxaudioengine

// Reroutes live streams in the graph, once levels and latencies are known. `totalDelay` is the total delay by plug-ins.
LowLatencyChanges shortenLiveWays(EngineParts& parts, RoutingGraph& graph, const RoutingLevels& levels,
                                  Long totalDelay);

// Reverts the mode's changes after it was switched off.
void endLowLatency(RoutingGraph& graph);
