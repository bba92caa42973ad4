// The engine's streams as a graph, while the routing is compiled: which stream feeds which, in which order they come
// and on which levels they run. Made anew for each compilation, from the host's settings. Host's thread.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "kxaudioengine/Engine/EngineParts.h"

inline namespace kxaudioengine {

struct RoutingNode;

// A way of the signal. Those without a send only say that one stream must come before the other.
struct RoutingEdge {
    RoutingNode* first = nullptr;
    RoutingNode* second = nullptr;  // equal to the first for a single destination
    MDSend* send = nullptr;
    bool isShortened = false;  // by the low-latency mode: goes there without a delay
};

// Where live streams join the signal of an output in the low-latency mode: behind its first `place` plug-ins, by way of
// a bus that is not used otherwise.
struct RoutingJoint {
    std::shared_ptr<MDPlug> sum;
    size_t place = 0;
    RoutingNode* bus = nullptr;
};

struct RoutingNode {
    MDStream* stream = nullptr;
    bool isSorted = false;  // not so for the two streams that the host cannot name
    std::vector<RoutingEdge> edges;
    RoutingNode* input = nullptr;
    RoutingNode* linked = nullptr;     // the right half of a pair
    RoutingNode* neighbour = nullptr;  // the next of its kind
    RoutingNode* sideChain = nullptr;  // the first one of its plug-ins
    std::optional<RoutingJoint> joint;

    Long order = 0;        // streams come in the order of these numbers
    Long pass = 0;         // the last walk that came by
    uint8_t levels = 0;    // bit L: a walk on level L came by. 0: nobody needs the stream
    bool usedByPlug = false;  // a device stream that a plug-in reads or writes by itself

    bool hasLevel(Long level) const { return levels & 1U << level; }
    void addLevel(Long level) { levels |= uint8_t(1U << level); }
    Long highestLevel() const;  // -1 without one

    // What the plan needs, see PlannedStream.
    bool active = false;
    Long delayOffset = 0;
    Long plugLatency = 0;
    Long upstreamDelay = 0;
    Long timeOffset = 0;
};

class RoutingGraph {
public:
    // Finds the order of the streams and their levels.
    explicit RoutingGraph(EngineParts& parts);

    // Marks a stream, and all that it feeds, with a level. From 0 on, `order` numbers them; answers the next number.
    // `slots` are the channels that a bus must have room for.
    Long walk(RoutingNode* node, Long order, Long pass, Long level, uint32_t slots);

    const std::vector<RoutingNode*>& sorted() const { return m_sorted; }
    RoutingNode* find(const MDStream* stream);
    // All streams, those that the host cannot name at the end.
    std::vector<RoutingNode>& nodes() { return m_nodes; }
    // Where live streams go past a plug-in that stretches the time; null when there is none. That changes only while
    // nothing plays, since level 7 is in another time then.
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
    void lookAtOutput(RoutingNode& node);
    void followPlugs(RoutingNode& node, Long& level);
    void followExtraOutputs(MDPlug& plug, Long& level);
    bool followInput(RoutingNode& node, Long& level);
    bool useDeviceStreams(MDPlug& plug, RoutingNode& node);
    void findWayPastTimeStretch();
    Long leadPastTimeStretch(RoutingNode& node, Long level);
    void joinPairs();
    void joinSurroundOutputs();

    EngineParts& m_parts;
    const Long m_live;        // the live level
    const Long m_extraLevel;  // the last of the levels over which streams are spread
    std::vector<RoutingNode> m_nodes;
    std::vector<RoutingNode*> m_sorted;
    RoutingNode* m_timeStretchBus = nullptr;
    std::array<MDStream*, kNumChannelSlots> m_surroundOutputs {};
    std::array<MDStream*, kNumChannelSlots> m_surroundInputs {};
};

}  // namespace kxaudioengine

// The plug-in that stretches the time of all that an output plays, or null. It stands behind those of the user.
MDPlug* findTimeStretch(const MDStream* output);

// True when a plug-in of the stream needs to run without a pause.
bool alwaysRuns(const MDStream& stream);

// The levels above 0 over which the work of level 0 can be spread, by the number of processors.
Long numExtraLevels(const EngineSizes& sizes);
