/*
 * Reroutes streams that are played live when their path has more latency than the preferences
 * allow. For each stream of the live level, LiveWays first looks for a later point to enter the
 * path, then for a place behind slow plug-ins of an output, and finally leaves out plug-ins of the
 * stream itself. Edges and joints of the graph change at once, while plug-in flags and offsets are
 * collected and written by apply() after the last stream. endLowLatency() resets those flags and
 * offsets.
 */
#include "kxaudioengine/Engine/Routing/LowLatency.h"

#include <algorithm>
#include <map>
#include <set>

#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/PlugIns/MDLowLatencySumPlug.h"
#include "kxaudioengine/Engine/Routing/RoutingCompiler.h"

namespace {

constexpr Long kMonitorsAll = 0x10;  // of the engine's flags

bool isEnd(const RoutingNode& node)
{
    return node.stream->kind == kOutputStream || node.stream->kind == kMasterStream;
}

class LiveWays {
public:
    LiveWays(EngineParts& parts, RoutingGraph& graph, Long totalDelay)
        : m_parts(parts), m_graph(graph), m_totalDelay(totalDelay),
          m_limit(Long(std::max(double(parts.preferences.lowLatencyLimit) * parts.state.sampleRate * 0.001, 0.0)))
    {
    }

    void shorten(RoutingNode& node)
    {
        MDStream& stream = *node.stream;
        // Starts with the delay common to the whole plan; instrument and audio streams add the
        // latency of their own plug-ins.
        Long whole = m_totalDelay;
        if (stream.kind == kInstStream || stream.kind == kAudioStream)
            whole += latencyOf(stream);
        if (!isPlayedLive(stream) || whole <= m_limit)
            return;

        // The first edge with a send is the main way. Only this one decides which plug-ins are
        // left out and what offset the stream gets. Each way starts again with the whole latency.
        bool isMain = true;
        for (auto& way : node.edges) {
            if (!way.send)
                continue;
            shortenWay(node, way, whole, isMain);
            isMain = false;
        }
    }

    LowLatencyChanges apply()
    {
        LowLatencyChanges changes { .ofPlugIns = m_isDelayNew };
        // Covers all streams, not just the shortened ones, so flags and offsets from an earlier
        // plan disappear where they no longer apply.
        for (RoutingNode* node : m_graph.sorted()) {
            MDStream& stream = *node->stream;
            for (const auto& plug : stream.chain) {
                if (m_leftOut.contains(plug.get()))
                    plug->flags |= kPlugTooLate;
                else
                    plug->flags &= ~kPlugTooLate;
            }
            const auto found = m_offsets.find(&stream);
            const Long offset = found == m_offsets.end() ? 0 : found->second;
            changes.ofOffsets = changes.ofOffsets || offset != stream.lowLatencyOffset;
            stream.lowLatencyOffset = offset;
        }
        return changes;
    }

private:
    // An aux is live if it is fed by an input stream or by a plug-in that still exists, an
    // instrument if it has timed events, and an audio stream only if the engine monitors all.
    bool isPlayedLive(const MDStream& stream) const
    {
        switch (stream.kind) {
        case kAuxStream:
            return stream.input ? stream.input->kind == kInputStream : stream.memory && !stream.sourcePlug.expired();
        case kInstStream: return stream.timedEvents != nullptr;
        case kAudioStream: return m_parts.state.engineFlags & kMonitorsAll;
        default: return false;
        }
    }

    static Long latencyOf(const MDStream& stream)
    {
        Long sum = 0;
        for (const auto& plug : stream.chain) {
            // Bypassed plug-ins do not count, and a negative latency counts as 0 so that it cannot
            // hide that of others.
            if (!(plug->flags & kPlugBypassed))
                sum += std::max(plug->PlugInfo(kInfoLatency), 0);
        }
        return sum;
    }

    void shortenWay(RoutingNode& node, RoutingEdge& way, Long left, bool isMain)
    {
        // This lowers `left` to the latency behind the new target. Without a target the way stays
        // as it was.
        RoutingNode* target = findTarget(&node, way, left);
        if (!target || (!isMain && way.send->keepsDestination))
            return;
        if (!isMain)
            target = m_graph.find(m_parts.hiddenBus.get());
        // The second destination has to match the new first one: an unchanged target keeps the old
        // second, otherwise its linked or neighbouring node is taken, or the target itself.
        RoutingNode* second = target;
        if (target == way.first)
            second = way.second;
        else if (target->linked)
            second = target->linked;
        else if (target->neighbour && (target->stream->kind == kOutputStream || !m_parts.state.stereoStreams))
            second = target->neighbour;

        const bool isWhole = second == target || second == target->linked;
        // The path ends here and is still too slow, so the stream is mixed in further down the
        // chain of the target, if possible.
        if (left > m_limit && isWhole && m_parts.state.stereoStreams) {
            if (RoutingNode* bus = joinBehindPlugs(*target, left))
                target = second = bus;
        }
        if (isMain) {
            // Comes last, so plug-ins of the stream are only given up for latency that the shorter
            // path could not remove. With a total delay of 3000 and 200 frames left, the offset is
            // -2800.
            leaveOutPlugs(*node.stream, left);
            m_offsets[node.stream] = left - m_totalDelay;
        }
        way.first = target;
        way.second = second;
        way.isShortened = true;
    }

    // Follows the path until the latency of the rest is within the limit. `left`: latency of the whole path, then that
    // of the rest.
    RoutingNode* findTarget(RoutingNode* node, const RoutingEdge& start, Long& left) const
    {
        std::set<const RoutingNode*> seen;
        const RoutingEdge* way = &start;
        while (true) {
            // Coming to a node twice means that the path is a loop, which has no end to aim for.
            if (!seen.insert(node).second)
                return nullptr;
            if (way->send && way->send->delayLine)
                left -= way->send->delayLine->delay();
            // For an aux, return the stream that feeds it.
            if (left <= m_limit)
                return way->first->stream->kind == kAuxStream ? node : way->first;
            // With a limit of 500, 3000 frames in all and nodes of 1000 and then 1700, the third
            // round has 300 left and returns the destination of the third node.
            left -= node->plugLatency;
            node = way->first;
            // At the end of the path, `left` may still be above the limit. A path that ends
            // anywhere but at an output or master stream is not shortened.
            if (node->edges.empty())
                return isEnd(*node) ? node : nullptr;
            way = &node->edges.front();
        }
    }

    // Mixes live streams into an output after the plug-ins with too much latency. Returns the bus that carries them
    // there, or null if there are no such plug-ins.
    RoutingNode* joinBehindPlugs(RoutingNode& target, Long& left)
    {
        const MDStream& stream = *target.stream;
        const auto& chain = stream.chain;
        TAudioBusFormat format = kBusUnknown;
        size_t place = 0;
        if (stream.alignmentDelay) {
            left -= stream.alignmentDelay->delay();
            format = stream.alignmentDelay->format();
        }
        // An existing joint is shared by later streams, so only plug-ins in front of it can be
        // skipped.
        const size_t end = target.joint ? target.joint->place : chain.size();
        for (size_t i = 0; i < end && left > m_limit; ++i) {
            const Long latency = chain[i]->PlugInfo(kInfoLatency);
            if (latency < 1)
                continue;
            left -= latency;
            // The bus needs the format that the signal has at this place, which is the output of
            // the last plug-in skipped.
            format = chain[i]->outputBusFormat[0];
            place = i + 1;
        }
        // An unknown format means that there was nothing to skip, neither an alignment delay nor a
        // plug-in with latency.
        if (!isEnd(target) || (format == kBusUnknown && !target.joint))
            return nullptr;
        if (!target.joint) {
            RoutingNode* bus = takeFreeBus(format);
            if (!bus)
                return nullptr;
            const auto sum = std::make_shared<MDLowLatencySumPlug>();
            sum->SetIO(format, format, format);
            target.joint = RoutingJoint { sum, place, bus };
            target.sideChain = bus;
        }
        return target.joint->bus;
    }

    RoutingNode* takeFreeBus(TAudioBusFormat format)
    {
        const auto& buses = m_parts.streams.ofKind(kBusStream);
        // Searches from the last bus backwards. m_takenBuses keeps two outputs from getting the
        // same bus, as a bus taken here is not marked active in the graph.
        for (auto bus = buses.rbegin(); bus != buses.rend(); ++bus) {
            RoutingNode* node = m_graph.find(bus->get());
            if (!node->active && m_takenBuses.insert(node).second) {
                CheckForChannelMemory(**bus, GetChannelIDBitMask(format));
                return node;
            }
        }
        return nullptr;
    }

    // Bypasses plug-ins, starting with the last one, until the latency is within the limit.
    void leaveOutPlugs(const MDStream& stream, Long& left)
    {
        Long kept = 0;
        for (auto plug = stream.chain.rbegin(); plug != stream.chain.rend(); ++plug) {
            const Long latency = std::max((*plug)->PlugInfo(kInfoLatency), 0);
            if (latency == 0 || ((*plug)->flags & kPlugBypassed))
                continue;
            // Generators stay, whatever their latency. With a limit of 500, 900 frames left and
            // plug-ins of 300, 0 and 256, first the 256 goes and then the 300, which leaves 344.
            if (left > m_limit && !(*plug)->isGenerator) {
                m_leftOut.insert(plug->get());
                left -= latency;
            } else {
                kept += latency;
            }
        }
        // The plug-ins that remain no longer add up to the time offset of the stream, which is
        // reported to the caller as ofPlugIns.
        if (stream.kind != kAuxStream && kept != stream.timeOffset)
            m_isDelayNew = true;
    }

    EngineParts& m_parts;
    RoutingGraph& m_graph;
    const Long m_totalDelay;
    const Long m_limit;  // in frames

    std::set<const MDPlug*> m_leftOut;
    std::map<const MDStream*, Long> m_offsets;
    std::set<const RoutingNode*> m_takenBuses;
    bool m_isDelayNew = false;
};

}  // namespace

LowLatencyChanges shortenLiveWays(EngineParts& parts, RoutingGraph& graph, const RoutingLevels& levels,
                                  Long totalDelay)
{
    // All streams share one object, so they also share joints and the list of taken buses. apply()
    // has to wait for the last of them.
    LiveWays ways(parts, graph, totalDelay);
    for (RoutingNode* node : levels[size_t(parts.sizes.liveLevel())])
        ways.shorten(*node);
    return ways.apply();
}

void endLowLatency(RoutingGraph& graph)
{
    // Resets the same two things that apply() writes; edges and joints of the graph are not
    // touched.
    for (RoutingNode* node : graph.sorted()) {
        node->stream->lowLatencyOffset = 0;
        for (const auto& plug : node->stream->chain)
            plug->flags &= ~kPlugTooLate;
    }
}
