/*
 * Turns the finished graph and its level lists into a self-contained RoutingPlan. The constructor
 * gives every node a place in the plan's stream array, so that entries can point to each other
 * before they are filled in. write() then lists the entries by level, describes each node, and
 * finally derives the lists that depend on those descriptions. Objects that the plan uses through
 * plain pointers are kept alive by shared pointers stored in the plan itself. A writer serves for
 * one plan, which write() hands over.
 */
#include "kxaudioengine/Engine/Routing/PlanWriter.h"

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

namespace {

class PlanWriter {
public:
    PlanWriter(const EngineParts& parts, RoutingGraph& graph) : m_parts(parts), m_graph(graph)
    {
        // Sized once and not resized afterwards, because planned() and find() hand out pointers
        // into this array.
        m_plan->streams.resize(graph.nodes().size());
        m_places.resize(graph.nodes().size());
        size_t place = 0;
        for (const RoutingNode* node : graph.sorted())
            m_places[node->stream->routingIndex] = place++;
        // Nodes outside the sorted order go to the end, since other entries may still refer to
        // them. With 5 sorted nodes out of 7, these two get places 5 and 6.
        for (const auto& node : graph.nodes()) {
            if (!node.isSorted)
                m_places[node.stream->routingIndex] = place++;
        }
    }

    std::unique_ptr<RoutingPlan> write(const RoutingLevels& levels)
    {
        // The order within a level is kept as given. Nodes that are in no level still get a
        // description below, but are not listed for processing.
        for (size_t level = 0; level < levels.size(); ++level) {
            for (const RoutingNode* node : levels[level]) {
                planned(*node).level = eProcessLevel(level);
                m_plan->levels[level].push_back(&planned(*node));
            }
        }
        for (const auto& node : m_graph.nodes())
            describe(node, planned(node));
        for (int channel = 0; channel < kNumChannelSlots; ++channel) {
            m_plan->surroundOutputs[size_t(channel)] = find(m_graph.surroundOutput(channel));
            m_plan->surroundInputs[size_t(channel)] = find(m_graph.surroundInput(channel));
        }
        for (size_t kind = 0; kind < m_plan->ofKind.size(); ++kind) {
            // A stream without a node adds a null entry, so positions here match those in the
            // engine's list.
            for (const auto& stream : m_parts.streams.ofKind(Long(kind)))
                m_plan->ofKind[kind].push_back(find(m_graph.find(stream.get())));
        }
        m_plan->surroundInput = find(m_graph.find(m_parts.surroundInput.get()));
        m_plan->timeStretchBus = find(m_graph.timeStretchBus());
        // These steps read ofKind and the kind, memory, level and chain of the entries, so they
        // must come after the loops above.
        linkFileReaders();
        linkMirrors();
        findSelfStarters();
        return std::move(m_plan);
    }

private:
    PlannedStream& planned(const RoutingNode& node) { return m_plan->streams[m_places[node.stream->routingIndex]]; }
    const PlannedStream* find(const RoutingNode* node) { return node ? &planned(*node) : nullptr; }

    // Stores a share in the plan and returns the plain pointer for the real-time threads, which
    // then need no reference counting. The pointer is read before the move, which empties `thing`.
    // Null stays null and is not stored.
    template <typename T>
    T* own(std::shared_ptr<T> thing)
    {
        T* plain = thing.get();
        if (plain)
            m_plan->owned.push_back(std::move(thing));
        return plain;
    }

    void describe(const RoutingNode& node, PlannedStream& entry)
    {
        MDStream& stream = *node.stream;
        entry.stream = own(stream.shared_from_this());
        entry.kind = stream.kind;
        entry.index = stream.index;
        entry.active = node.active;
        entry.isInLoop = node.isInLoop;
        entry.delayOffset = node.delayOffset;
        entry.memory = own(stream.memory);
        entry.input = find(node.input);
        entry.linked = find(node.linked);
        entry.neighbour = find(node.neighbour);
        entry.sideChain = find(node.sideChain);

        entry.enabled = stream.enabled;
        entry.recordEnabled = stream.recordEnabled;
        entry.monitor = stream.monitor;
        entry.channelMode = stream.channelMode;
        entry.freezeState = stream.freezeState;
        entry.channelFormat = formatOf(stream);

        entry.plugLatency = node.plugLatency;
        entry.upstreamDelay = node.upstreamDelay;
        entry.timeOffset = node.timeOffset;
        entry.alignment = own(stream.alignmentDelay);
        describePlugs(node, entry);
        for (const auto& way : node.edges) {
            // Edges without a send have no volume of their own and are left out of the
            // destinations.
            if (way.send) {
                // A shortened way gets no delay line, even if the send has one for the alignment
                // of the normal route.
                entry.destinations.push_back({ find(way.first), find(way.second), &way.send->volume,
                    way.isShortened ? nullptr : own(way.send->delayLine), way.send->postPan });
            }
        }
    }

    void describePlugs(const RoutingNode& node, PlannedStream& entry)
    {
        MDStream& stream = *node.stream;
        // The bypass delay is owned separately from the plug-in: the host thread may replace it
        // while this plan is running.
        for (const auto& plug : stream.chain) {
            const auto* sideChain = find(m_graph.find(plug->sideChainStream.lock().get()));
            PlannedPlug planned { own(plug), sideChain, {}, own(plug->bypassDelay), plug->extraOutputExclude };
            // If the plug-in reports no device streams, the array keeps its empty defaults.
            if (MDStream* const* used = plug->GetUsedIOStreams()) {
                for (size_t i = 0; i < planned.deviceStreams.size(); ++i)
                    planned.deviceStreams[i] = find(m_graph.find(used[i]));
            }
            entry.chain.push_back(planned);
        }
        // Inserted after the chain is complete, because `place` counts the stream's own plug-ins:
        // with place 2, the sum follows the first two. It must not exceed the length of the chain.
        if (node.joint) {
            const PlannedPlug sum { .plug = own(node.joint->sum), .sideChain = find(node.joint->bus) };
            entry.chain.insert(entry.chain.begin() + std::ptrdiff_t(node.joint->place), sum);
        }
        if (!stream.panChain.empty())
            entry.panPlug = own(stream.panChain.front());
        entry.bouncePlug = own(stream.bouncePlug);
        const auto source = stream.sourcePlug.lock();
        // The right channel comes from the extra output after the stream's own. With 4 extra
        // outputs, sourceOutput 2 takes number 3 as its right side, while sourceOutput 3 has no
        // successor and leaves memoryRight null.
        const auto next = size_t(stream.sourceOutput) + 1;
        if (source && next < source->extraOutputs.size())
            entry.memoryRight = own(source->extraOutputs[next]);
    }

    TAudioBusFormat formatOf(const MDStream& stream) const
    {
        // The last plug-in decides the format, whatever the stream's channel mode. The mode counts
        // only for an empty chain, and only if streams may be stereo.
        if (!stream.chain.empty())
            return stream.chain.back()->outputBusFormat[0];
        if (!m_parts.state.stereoStreams)
            return kBusMono;
        switch (stream.channelMode) {
        case kModeStereo: return kBusStereo;
        case kModeSurround: return TAudioBusFormat(m_parts.state.surroundFormat.get());
        default: return kBusMono;
        }
    }

    // Links tracks, and instruments that play their freeze file.
    void linkFileReaders()
    {
        m_plan->fileReaders = m_plan->ofKind[kAudioStream];
        for (const auto* instrument : m_plan->ofKind[kInstStream]) {
            if (instrument->freezeState != kLive && instrument->memory)
                m_plan->fileReaders.push_back(instrument);
        }
    }

    void linkMirrors()
    {
        const int pair = CMDConfiguration::GetIntPreference(kPrefMirrorPair, 0);
        m_plan->deliversMirrors = CMDConfiguration::GetIntPreference(kPrefMirrorOn, 0) != 0;
        // Pair 0 is the source of the mirror and so cannot be its target. Pair 3 means outputs 6
        // and 7 and needs at least 8 outputs; output 0 then gets 6 as its mirror, and output 1
        // gets 7. The wider type avoids an overflow with large values.
        if (pair < 1 || int64_t(pair) * 2 + 1 >= m_parts.sizes.numOutputs)
            return;
        for (Long side = 0; side < 2; ++side) {
            RoutingNode* output = m_graph.find(m_parts.streams.find(kOutputStream, side));
            if (output)
                planned(*output).mirror = find(m_graph.find(m_parts.streams.find(kOutputStream, 2 * pair + side)));
        }
    }

    void findSelfStarters()
    {
        for (const PlannedStream* aux : m_plan->ofKind[kAuxStream]) {
            // An aux with an input or a channel memory has a source already. The others qualify
            // only if their first plug-in generates sound, and are listed under the level on which
            // they run.
            const bool hasSource = aux && (aux->input || aux->memory);
            if (aux && aux->active && !hasSource && !aux->chain.empty() && aux->chain.front().plug->isGenerator)
                m_plan->selfStarters[size_t(aux->level)].push_back(aux);
        }
    }

    const EngineParts& m_parts;
    RoutingGraph& m_graph;
    std::unique_ptr<RoutingPlan> m_plan = std::make_unique<RoutingPlan>();
    std::vector<size_t> m_places;  // indices of the streams in the plan, by routingIndex
};

}  // namespace

std::unique_ptr<RoutingPlan> writePlan(const EngineParts& parts, RoutingGraph& graph, const RoutingLevels& levels)
{
    return PlanWriter(parts, graph).write(levels);
}
