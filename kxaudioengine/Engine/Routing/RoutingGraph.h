// The graph of the engine's streams during compilation: which stream feeds which, their order and their levels. Rebuilt
// from the host's settings for each compilation. Host thread.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "kxaudioengine/Engine/EngineParts.h"

inline namespace kxaudioengine {

struct RoutingNode;

// A signal path. Edges without a send only define the processing order.
struct RoutingEdge {
    RoutingNode* first = nullptr;
    RoutingNode* second = nullptr;  // equal to the first for a single destination
    MDSend* send = nullptr;
    bool isShortened = false;  // shortened by the low-latency mode: no delay compensation
};

// In low-latency mode: the point at which live streams are mixed into an output, after its first `place` plug-ins,
// through an otherwise unused bus.
struct RoutingJoint {
    std::shared_ptr<MDPlug> sum;
    size_t place = 0;
    RoutingNode* bus = nullptr;
};

struct RoutingNode {
    MDStream* stream = nullptr;
    bool isSorted = false;  // false for the two internal streams
    std::vector<RoutingEdge> edges;
    RoutingNode* input = nullptr;
    RoutingNode* linked = nullptr;     // right stream of a stereo pair
    RoutingNode* neighbour = nullptr;  // next stream of the same kind
    RoutingNode* sideChain = nullptr;  // first side chain of its plug-ins
    std::optional<RoutingJoint> joint;

    Long order = 0;        // streams are sorted by this number
    Long pass = 0;         // last traversal that has visited the node
    uint8_t levels = 0;    // bit L: visited by a traversal for level L. 0: stream is not needed
    bool usedByPlug = false;  // a device stream that a plug-in accesses directly

    bool hasLevel(Long level) const { return levels & 1U << level; }
    void addLevel(Long level) { levels |= uint8_t(1U << level); }
    Long highestLevel() const;  // -1: none

    // Values for the plan, see PlannedStream.
    bool active = false;
    bool isInLoop = false;
    Long delayOffset = 0;
    Long plugLatency = 0;
    Long upstreamDelay = 0;
    Long timeOffset = 0;
};

class RoutingGraph {
public:
    // Determines the order of the streams and their levels.
    explicit RoutingGraph(EngineParts& parts);

    // Marks a stream and everything that it feeds with a level. If `order` is not negative, also numbers them, and
    // returns the next number. `slots`: the channels that a bus must have.
    Long walk(RoutingNode* node, Long order, Long pass, Long level, uint32_t slots);

    const std::vector<RoutingNode*>& sorted() const { return m_sorted; }
    RoutingNode* find(const MDStream* stream);
    // All streams; the internal ones are at the end.
    std::vector<RoutingNode>& nodes() { return m_nodes; }
    // The bus through which live streams bypass a time-stretching plug-in; null without one. Only changes while the
    // engine is stopped, as level 7 then has a different time base.
    RoutingNode* timeStretchBus() const { return m_timeStretchBus; }
    RoutingNode* surroundOutput(int channel) { return find(m_surroundOutputs[size_t(channel)]); }
    RoutingNode* surroundInput(int channel) { return find(m_surroundInputs[size_t(channel)]); }

private:
    void collect();
    void connect(RoutingNode& node);
    bool chooseLevel(RoutingNode& node, Long& level);
    bool chooseTrackLevel(RoutingNode& node, Long& level);
    bool chooseAuxLevel(RoutingNode& node, Long& level);
    bool chooseInstrumentLevel(RoutingNode& node, Long& level);
    bool mayRingOn(const RoutingNode& node) const;
    void lookAtOutput(RoutingNode& node);
    void followPlugs(RoutingNode& node, Long& level);
    void followExtraOutputs(MDPlug& plug, Long& level);
    bool followInput(RoutingNode& node, Long& level);
    bool useDeviceStreams(MDPlug& plug, RoutingNode& node);
    void findWayPastTimeStretch();
    Long leadPastTimeStretch(RoutingNode& node, Long level);
    void putBehindSources();
    void joinPairs();
    void joinSurroundOutputs();

    EngineParts& m_parts;
    const Long m_live;        // the live level
    const Long m_extraLevel;  // last level that is used for load distribution
    std::vector<RoutingNode> m_nodes;
    std::vector<RoutingNode*> m_sorted;
    RoutingNode* m_timeStretchBus = nullptr;
    std::array<MDStream*, kNumChannelSlots> m_surroundOutputs {};
    std::array<MDStream*, kNumChannelSlots> m_surroundInputs {};
};

}  // namespace kxaudioengine

// Returns the time-stretching plug-in of an output, or null. It comes after the user's plug-ins.
MDPlug* findTimeStretch(const MDStream* output);

// True if a plug-in of the stream must be processed continuously.
bool alwaysRuns(const MDStream& stream);

// The number of levels above 0 that can take over work of level 0; depends on the number of CPU cores.
Long numExtraLevels(const EngineSizes& sizes);
