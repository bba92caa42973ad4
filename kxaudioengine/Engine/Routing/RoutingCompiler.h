// Turns the host's settings into a RoutingPlan and publishes it: finds the order and the levels of the streams
// (RoutingGraph), lets signals that took paths of different latency arrive together, and spreads the work over the
// processors. Host's thread.
#pragma once

#include <atomic>

#include "kxaudioengine/Engine/Routing/LowLatency.h"

class MD;

inline namespace kxaudioengine {

class RoutingCompiler {
public:
    explicit RoutingCompiler(MD& engine) : m_engine(engine) {}

    // Something changed: compileIfNeeded() will have work.
    void request() { m_pending = true; }
    // When it returns, no thread plays what the settings no longer name, unless one hangs (PublishedPlan::isHanging).
    void compileIfNeeded();

    // Compiles anew when one level has too much to do. To be called with each reading of the meters.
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
    std::atomic<bool> m_pending = false;  // a timed control change can set it, too
    bool m_isLowLatency = false;
    bool m_stretchedTime = false;
    uint32_t m_lastLoadCheck = 0;
};

}  // namespace kxaudioengine

// Gives a stream memory for the channels of surround signals that it lacks: 0 or kMemFullErr. Nothing for stereo ones.
Long CheckForChannelMemory(MDStream& stream, uint32_t channels);
