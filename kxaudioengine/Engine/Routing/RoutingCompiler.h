// Compiles the host's settings into a RoutingPlan and publishes it: determines the order and levels of the streams
// (RoutingGraph), compensates latencies, and distributes the load across CPU cores. Host thread.
#pragma once

#include <atomic>

#include "kxaudioengine/Engine/Routing/LowLatency.h"

class MD;

inline namespace kxaudioengine {

class RoutingCompiler {
public:
    explicit RoutingCompiler(MD& engine) : m_engine(engine) {}

    // Marks the plan as outdated, for compileIfNeeded().
    void request() { m_pending = true; }
    // When it returns, no thread uses removed streams and plug-ins any more, unless one hangs
    // (PublishedPlan::isHanging).
    void compileIfNeeded();

    // Recompiles if one level is overloaded. Call it whenever the meters are read.
    void WatchMPLoad();

private:
    void compile(bool rebalance);
    void makeSurroundOutputs();
    void breakFeedback(RoutingGraph& graph);
    Long compensateLatency(RoutingGraph& graph);
    RoutingLevels listLevels(const RoutingGraph& graph) const;
    LowLatencyChanges followLowLatencyMode(RoutingGraph& graph, const RoutingLevels& levels, Long totalDelay);
    bool offsetPastTimeStretch(const RoutingGraph& graph, Long totalDelay);
    void tellStreams(const RoutingGraph& graph, const LowLatencyChanges& changes);

    MD& m_engine;
    std::atomic<bool> m_pending = false;  // also set by scheduled control changes
    bool m_isLowLatency = false;
    bool m_stretchedTime = false;
    uint32_t m_lastLoadCheck = 0;
};

}  // namespace kxaudioengine

// Allocates missing channels for surround signals. Returns 0 or kMemFullErr. Does nothing for stereo signals.
Long CheckForChannelMemory(MDStream& stream, uint32_t channels);
