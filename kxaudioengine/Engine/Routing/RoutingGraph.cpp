/*
 * Decides which streams must be processed, in which order and on which levels. The constructor
 * does this in fixed steps: collect() builds one node per stream, each node in turn chooses a
 * starting level, and walk() spreads that level along the edges. The turns depend on each other,
 * because they leave level bits and edges that later ones read; instruments therefore come before
 * auxes, and both before buses. Afterwards the numbers are corrected, linked pairs and the
 * surround master get common levels, and the node pointers are sorted. Streams and plug-ins are
 * changed on the way, too, for example `kept`, `flags` and `extraOutputExclude`.
 */
#include "kxaudioengine/Engine/Routing/RoutingGraph.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/Routing/RoutingCompiler.h"
#include "platform/base/Bytes.h"

namespace {

// Sources come before the streams that they feed. Also the order of streams that the traversals leave undetermined.
constexpr StreamKind kCollectionOrder[]
    = { kInputStream, kAudioStream, kInstStream, kAuxStream, kBusStream, kMasterStream, kOutputStream };

bool isOn(EFeatureFlag feature) { return CMDConfiguration::IsFeatureEnabled(feature); }

// Keeps tracks, auxes and outputs active as long as one of their plug-ins requires it.
void updateKept(MDStream& stream)
{
    // Values other than 0 survive while a plug-in asks for processing; -1 is only filled in where
    // nothing was set.
    if (!alwaysRuns(stream))
        stream.kept = 0;
    else if (stream.kept == 0)
        stream.kept = -1;
}

}  // namespace

bool alwaysRuns(const MDStream& stream)
{
    return std::any_of(stream.chain.begin(), stream.chain.end(),
        [](const auto& plug) { return plug->PlugInfo(kInfoAlwaysRuns) != 0; });
}

// With 7 thread levels, 8 or more processors give 6, the level just below the live one; 4 to 7
// processors give 2, 2 or 3 give 1, and a single one gives 0, which leaves everything on level 0.
Long numExtraLevels(const EngineSizes& sizes)
{
    const Long processors = gCPU2InUse;
    if (processors >= 8)
        return sizes.threadLevels - 1;
    return processors >= 4 ? 2 : processors >= 2 ? 1 : 0;
}

// The bit width is one more than the index of the highest set bit: levels 0b101 have width 3 and
// give 2. Without any bit the width is 0, hence -1. Callers that need a real level clamp this to
// 0.
Long RoutingNode::highestLevel() const { return Long(std::bit_width(levels)) - 1; }

MDPlug* findTimeStretch(const MDStream* output)
{
    // The result is not owned; it is valid as long as the chain holds the plug-in.
    if (!output)
        return nullptr;
    const auto isIt = [](const auto& plug) {
        return plug->engineMark && plug->typeCode == bytes::fourCC("tmpt") && plug->makerCode == bytes::fourCC("korv");
    };
    const auto found = std::ranges::find_if(output->chain, isIt);
    return found == output->chain.end() ? nullptr : found->get();
}

RoutingGraph::RoutingGraph(EngineParts& parts)
    : m_parts(parts), m_live(parts.sizes.threadLevels), m_extraLevel(numExtraLevels(parts.sizes))
{
    // Must come first, as everything else looks up nodes through find().
    collect();
    findWayPastTimeStretch();
    Long order = 0;
    Long pass = 0;
    for (RoutingNode* node : m_sorted) {
        // Streams that start no walk get a number here as well. A later walk that reaches them
        // overwrites it.
        node->order = order;
        Long level = 0;
        // The arguments are evaluated before walk() begins, so leadPastTimeStretch() has already
        // redirected the node's edges when they are followed. Each walk needs a pass number of its
        // own, or it would stop at nodes that an earlier one visited.
        if (chooseLevel(*node, level))
            order = walk(node, order, ++pass, leadPastTimeStretch(*node, level), 0);
    }
    // Runs after all other walks, because only then does a node without levels mean that nothing
    // feeds it. The walk starts at the bus in front of the aux and takes the highest of the aux's
    // former levels: routedLevels 0b100 gives 3 - 1 = 2.
    for (RoutingNode* node : m_sorted) {
        if (mayRingOn(*node))
            order = walk(node->input, order, ++pass, Long(std::bit_width(node->stream->routedLevels)) - 1, 0);
    }
    // The order of these steps matters: joinPairs() copies the final number of the left stream to
    // the right one, and joinSurroundOutputs() reads output levels that joinPairs() may have
    // raised. Only pointers are sorted, so addresses of nodes stay valid, and equal numbers keep
    // the order of collect().
    putBehindSources();
    joinPairs();
    joinSurroundOutputs();
    std::stable_sort(
        m_sorted.begin(), m_sorted.end(), [](const auto* a, const auto* b) { return a->order < b->order; });
}

// The stream must have gone through collect(), which assigns routingIndex anew for each graph.
RoutingNode* RoutingGraph::find(const MDStream* stream)
{
    return stream ? &m_nodes[stream->routingIndex] : nullptr;
}

void RoutingGraph::findWayPastTimeStretch()
{
    const auto& state = m_parts.state;
    // While the transport runs without being synchronous, the choice of the published plan is
    // kept. Only otherwise is it made again, from the plug-ins of output 0 and the current
    // settings.
    bool stretches = m_parts.plan.get().timeStretchBus != nullptr;
    if (state.runState == 0 || state.synchronous) {
        const MDPlug* plug = findTimeStretch(m_parts.streams.find(kOutputStream, 0));
        stretches = plug && plug->flags == 0 && m_live == kDeviceLevel && !m_parts.preferences.lowLatency
            && !state.offlineBounce;
    }
    // Searches from the end for a bus that is not enabled: if only the last two of 8 buses are
    // enabled, it takes the one with index 5. If all are enabled, the last bus is used; without
    // buses there is no way past the time stretching.
    const auto& buses = m_parts.streams.ofKind(kBusStream);
    const auto unused = std::find_if(buses.rbegin(), buses.rend(), [](const auto& bus) { return !bus->enabled; });
    if (stretches && !buses.empty())
        m_timeStretchBus = find(unused == buses.rend() ? buses.back().get() : unused->get());
}

// Routes live streams around time stretching, as they must be neither stretched nor delayed. Returns the level of all
// following streams.
Long RoutingGraph::leadPastTimeStretch(RoutingNode& node, Long level)
{
    if (!m_timeStretchBus || level != kDeviceLevel)
        return level;
    RoutingNode* const silence = find(m_parts.hiddenBus.get());
    // The node needs its own level here, because walk() will mark it only with the returned, lower
    // one. With both bits set, highestLevel() still gives the device level.
    node.addLevel(level);
    bool isFirst = true;
    for (auto& edge : node.edges) {
        // Only the first send leads to the bus; the others go to the hidden bus, so that the
        // signal is not added several times. Edges without a send stay as they are, since they
        // only define the order.
        if (edge.send)
            edge.first = edge.second = std::exchange(isFirst, false) ? m_timeStretchBus : silence;
    }
    return m_extraLevel;
}

// ---- Nodes and edges -----------------------------------------------------------------------------------------------

void RoutingGraph::collect()
{
    std::vector<MDStream*> streams;
    for (const StreamKind kind : kCollectionOrder) {
        for (const auto& stream : m_parts.streams.ofKind(kind))
            streams.push_back(stream.get());
    }
    // Streams handled by the node master move to the front, and the order within both groups is
    // kept. Pointers to neighbours are set by kind further below and are not affected.
    if (m_parts.nodeMaster) {
        std::stable_partition(streams.begin(), streams.end(), [this](MDStream* stream) {
            return stream->nodeStreamNumber && CMDNodeInterface::GetButtonStatus(m_parts.nodeMaster, stream);
        });
    }
    // The hidden streams get nodes, so find() and edges can refer to them, but they take no turn
    // of their own in the constructor and do not appear in sorted().
    const size_t numSorted = streams.size();
    for (MDStream* hidden : { m_parts.surroundInput.get(), m_parts.hiddenBus.get() }) {
        if (hidden)
            streams.push_back(hidden);
    }

    // The vector gets its final size before any address is taken. It must not grow later, as
    // m_sorted, the edges and the links between nodes point into it.
    m_nodes.resize(streams.size());
    for (size_t i = 0; i < streams.size(); ++i) {
        m_nodes[i].stream = streams[i];
        streams[i]->routingIndex = i;
        m_nodes[i].isSorted = i < numSorted;
        if (i < numSorted)
            m_sorted.push_back(&m_nodes[i]);
    }
    for (int channel = 0; channel < kNumChannelSlots; ++channel) {
        const Long output = CMDConfiguration::GetIntPreference(kPrefSurroundOutput, channel);
        const Long input = CMDConfiguration::GetIntPreference(kPrefSurroundInput, channel);
        m_surroundOutputs[size_t(channel)] = m_parts.streams.find(kOutputStream, output < 0 ? 255 : output);
        m_surroundInputs[size_t(channel)] = m_parts.streams.find(kInputStream, input);
    }
    // Needs the routingIndex of every stream, as destinations can come later in the list than
    // their sources.
    for (auto& node : m_nodes)
        connect(node);
    for (const StreamKind kind : kCollectionOrder) {
        const auto& ofKind = m_parts.streams.ofKind(kind);
        // Written as i + 1 < size, because size() - 1 would wrap around for a kind without
        // streams. The last stream of a kind keeps a null neighbour.
        for (size_t i = 0; i + 1 < ofKind.size(); ++i)
            find(ofKind[i].get())->neighbour = find(ofKind[i + 1].get());
    }
}

void RoutingGraph::connect(RoutingNode& node)
{
    MDStream& stream = *node.stream;
    node.input = find(stream.input);
    node.linked = find(stream.linked);
    for (auto& send : stream.sends) {
        if (send.destination)
            node.edges.push_back({ find(send.destination), find(send.secondDestination), &send });
    }
}

// Goes depth first and hands the next free number from branch to branch. A node that is reached
// again in the same pass still gets the new number and level, but the walk stops there, which also
// ends feedback loops. Outputs do not use up a number, so the next stream can have the same one.
Long RoutingGraph::walk(RoutingNode* node, Long order, Long pass, Long level, uint32_t slots)
{
    if (!node)
        return order;
    if (order >= 0)
        node->order = order;
    node->addLevel(level);
    MDStream& stream = *node->stream;
    if (stream.kind == kOutputStream || node->pass == pass)
        return order;
    node->pass = pass;
    ++order;

    // A first destination needs at least the channels 0 and 1 (mask 3), plus those in the output
    // format of the first pan plug-in. A separate second destination only takes one channel (mask
    // 1).
    const uint32_t panned
        = stream.panChain.empty() ? 0 : GetChannelIDBitMask(stream.panChain.front()->outputBusFormat[0]);
    for (const auto& edge : node->edges) {
        order = walk(edge.first, order, pass, level, panned | 3);
        if (edge.second != edge.first)
            order = walk(edge.second, order, pass, level, 1);
    }
    // The master has no edges to the surround outputs, so they are followed here, limited to the
    // channels of the current surround format.
    if (stream.kind == kMasterStream) {
        const uint32_t format = GetChannelIDBitMask(TAudioBusFormat(m_parts.state.surroundFormat.get()));
        for (int channel = 0; channel < kNumChannelSlots; ++channel) {
            if (format & 1U << channel)
                order = walk(surroundOutput(channel), order, pass, level, 0);
        }
    } else if (stream.kind == kBusStream) {
        CheckForChannelMemory(stream, slots);
    }
    return order;
}

// Puts each stream behind all streams that feed it. walk() does not always: when another path leads to a stream, it
// renumbers the stream but not what the stream feeds. If there is a feedback loop, the order of the walks is kept.
void RoutingGraph::putBehindSources()
{
    std::vector<Long> orders;
    std::vector<size_t> sourcesLeft(m_nodes.size());
    const auto eachDestination = [this](const RoutingNode& node, const auto& visit) {
        // Both ends of an edge must be elements of m_nodes here, as their addresses are turned
        // into indexes.
        for (const auto& edge : node.edges) {
            if (node.levels)
                visit(size_t(edge.first - m_nodes.data()));
            if (node.levels && edge.second != edge.first)
                visit(size_t(edge.second - m_nodes.data()));
        }
    };
    for (const auto& node : m_nodes) {
        orders.push_back(node.order);
        eachDestination(node, [&](size_t destination) { ++sourcesLeft[destination]; });
    }
    std::vector<size_t> placed;
    for (size_t i = 0; i < m_nodes.size(); ++i) {
        if (sourcesLeft[i] == 0)
            placed.push_back(i);
    }
    // The list grows while it is being read. A source numbered 6 lifts a destination from 4 to 7,
    // whereas a destination at 9 stays there. Parallel edges were counted separately and are also
    // taken off separately, so the count reaches 0 exactly at the last one.
    for (size_t i = 0; i < placed.size(); ++i) {
        const Long next = orders[placed[i]] + 1;
        eachDestination(m_nodes[placed[i]], [&](size_t destination) {
            orders[destination] = std::max(orders[destination], next);
            if (--sourcesLeft[destination] == 0)
                placed.push_back(destination);
        });
    }
    // Streams in a feedback loop, and those behind it, never run out of sources and are not
    // placed. Nothing has been written to the nodes up to this point.
    if (placed.size() != m_nodes.size())
        return;
    // The master and the outputs stay last, as plug-ins write to them, too.
    const Long last = *std::ranges::max_element(orders);
    for (size_t i = 0; i < m_nodes.size(); ++i) {
        const StreamKind kind = m_nodes[i].stream->kind;
        m_nodes[i].order = kind == kMasterStream || kind == kOutputStream ? last : orders[i];
    }
}

// ---- The level of one stream ---------------------------------------------------------------------------------------

// Returns whether to follow the signal paths from this stream, and sets their level.
bool RoutingGraph::chooseLevel(RoutingNode& node, Long& level)
{
    bool isSource = false;
    switch (node.stream->kind) {
    case kAudioStream: isSource = chooseTrackLevel(node, level); break;
    case kInputStream:
        isSource = node.stream->enabled;
        level = m_live;
        break;
    case kAuxStream: isSource = chooseAuxLevel(node, level); break;
    case kInstStream: isSource = chooseInstrumentLevel(node, level); break;
    // Buses take the level that earlier walks have left on them. They are walked again because
    // auxes and tracks that listen to a bus add their edge only in their own turn, possibly after
    // a walk has passed the bus.
    case kBusStream:
        level = node.highestLevel();
        isSource = level >= 0;
        break;
    case kOutputStream: lookAtOutput(node); break;
    case kMasterStream: break;
    }
    if (!isSource)
        return false;
    // Plug-ins may raise the level, so they are asked first: followInput() passes the result on to
    // the input, and the walk to everything behind the stream.
    followPlugs(node, level);
    return followInput(node, level);
}

bool RoutingGraph::chooseTrackLevel(RoutingNode& node, Long& level)
{
    MDStream& track = *node.stream;
    updateKept(track);
    level = m_parts.state.scrubEnabled ? m_live : 0;
    if (track.recordEnabled || track.monitor)
        return true;
    // Without recording or monitoring the track does not listen to its input. Dropping it keeps
    // followInput() from raising the level of either.
    node.input = nullptr;
    return (track.memory->channels() & 1) || !track.chain.empty() || track.enabled;
}

bool RoutingGraph::chooseAuxLevel(RoutingNode& node, Long& level)
{
    MDStream& aux = *node.stream;
    updateKept(aux);
    level = 0;
    // Without memory, the aux depends on its input or on being kept. Otherwise its memory may be
    // an extra output of an instrument, which followExtraOutputs() finds by comparing these
    // pointers.
    if (!aux.memory) {
        const bool hearsDevice = node.input && node.input->stream->kind == kInputStream;
        const bool hearsAll = m_parts.surroundInput && aux.input == m_parts.surroundInput.get();
        return hearsAll || (aux.enabled && (aux.kept || (hearsDevice && isOn(kFeatureReducedEngine))));
    }
    // An aux on an extra output plays on the level of its instrument.
    const auto source = aux.sourcePlug.lock();
    const MDStream* instrument = source ? source->stream : nullptr;
    if (instrument && instrument->kind == kInstStream && instrument->chain.front() == source) {
        if (aux.kept == 0 && instrument->kept != 0)
            aux.kept = -1;
        // Instruments had their turn before, so their level is final enough to copy, including a
        // move to the extra level by followExtraOutputs(). An instrument that is not needed gives
        // -1, which becomes 0.
        level = std::max(find(instrument)->highestLevel(), 0);
    }
    return true;
}

bool RoutingGraph::chooseInstrumentLevel(RoutingNode& node, Long& level)
{
    MDStream& instrument = *node.stream;
    if (!instrument.timedEvents) {
        level = CMDConfiguration::GetIntPreference(kPrefReWireLive, 0) ? m_live : 0;
        // followInput() takes the level for all streams fed by such instruments from this first
        // one, so it must carry the level even when it is disabled.
        if (!instrument.enabled && instrument.index == m_parts.sizes.numInstruments)
            node.addLevel(level);
        return instrument.enabled;
    }
    level = 0;
    // Without a generator in first place, an enabled instrument is still needed if it is frozen.
    if (!instrument.enabled || instrument.chain.empty() || !instrument.chain.front()->isGenerator)
        return instrument.enabled && instrument.freezeState != kLive;

    // Unlike in updateKept(), the value is not reset to 0 here. The -1 keeps the instrument in use
    // but does not make it live; that takes a positive value.
    if (instrument.kept == 0 && alwaysRuns(instrument))
        instrument.kept = -1;
    const bool isRemote = CMDNodeInterface::GetButtonStatus(m_parts.nodeMaster, &instrument) == kNodeOn;
    if (instrument.kept > 0 && m_parts.state.offlineBounce <= 1 && instrument.freezeState == kLive && !isRemote)
        level = m_live;
    return true;
}

// Whether this is an aux that nothing feeds any more. Its effects play their tail to the end, on the same level as
// before.
bool RoutingGraph::mayRingOn(const RoutingNode& node) const
{
    const MDStream& stream = *node.stream;
    return stream.kind == kAuxStream && stream.enabled && !stream.chain.empty() && stream.isPlanned && node.levels == 0
        && node.input && node.input->stream->kind == kBusStream;
}

// Signal paths end at outputs. An output that is live stays live while the transport is running, to avoid
// interruptions.
void RoutingGraph::lookAtOutput(RoutingNode& node)
{
    MDStream& output = *node.stream;
    if (node.levels && !m_timeStretchBus && m_parts.state.runState > 0 && (output.routedLevels & 1U << m_live))
        node.addLevel(m_live);
    for (const auto& plug : output.chain) {
        // Only the first side chain found is remembered; later plug-ins do not replace it.
        if (!node.sideChain)
            node.sideChain = find(plug->sideChainStream.lock().get());
        // The call comes first in the expression, so it also happens for the remaining plug-ins
        // after one has set usedByPlug. It marks the streams of each plug-in.
        node.usedByPlug = useDeviceStreams(*plug, node) || node.usedByPlug;
    }
    updateKept(output);
}

// If a plug-in accesses device streams directly, all streams involved become live.
bool RoutingGraph::useDeviceStreams(MDPlug& plug, RoutingNode& node)
{
    MDStream* const* streams = plug.GetUsedIOStreams();
    if (!streams)
        return false;
    // The plug-in supplies four entries, and null ones are skipped. The streams are only marked;
    // no walk follows from them.
    for (int i = 0; i < 4; ++i) {
        if (RoutingNode* used = find(streams[i])) {
            used->usedByPlug = true;
            used->addLevel(m_live);
        }
    }
    node.addLevel(m_live);
    return true;
}

// ---- What a stream's plug-ins and input ask for --------------------------------------------------------------------

void RoutingGraph::followPlugs(RoutingNode& node, Long& level)
{
    for (const auto& plug : node.stream->chain) {
        if (plug->PlugInfo(kInfoNeedsLiveLevel))
            level = m_live;
        RoutingNode* left = find(plug->sideChainStream.lock().get());
        for (RoutingNode* source : { left, left ? left->linked : nullptr }) {
            if (!source)
                continue;
            // This edge carries no send and makes the side chain precede its listener. If the
            // source was already walked, putBehindSources() still takes the edge into account.
            source->edges.insert(source->edges.begin(), { &node, &node, nullptr });
            if (!node.sideChain)
                node.sideChain = source;
            // A live side chain pulls its listener up to the live level, and an input stream is
            // made live for it.
            if (source->stream->kind == kInputStream || source->hasLevel(m_live)) {
                source->addLevel(m_live);
                level = m_live;
            }
        }
        followExtraOutputs(*plug, level);
        if (useDeviceStreams(*plug, node))
            level = m_live;
    }
}

// Determines which extra outputs of an instrument feed other streams; the rest is mixed into its main output.
void RoutingGraph::followExtraOutputs(MDPlug& plug, Long& level)
{
    // The channels of the main output come first, and their bits are set from the start. Each
    // extra output then takes the next slot, whether or not an aux hears it. At slot 2, an aux
    // that also hears the next channel adds 3 << 2 = 12, so a stereo main output gives 3 | 12 =
    // 15.
    const TAudioBusFormat format = plug.outputBusFormat[0];
    int slot = format <= kBusStereo ? int(format) : kNumChannelSlots;
    uint64_t heard = format <= kBusStereo ? 3 : GetChannelIDBitMask(format) | 3;
    for (const auto& output : plug.extraOutputs) {
        for (const auto& aux : m_parts.streams.ofKind(kAuxStream)) {
            if (aux->memory != output)
                continue;
            const bool isPair = aux->linked && find(aux->linked) == find(aux.get())->neighbour;
            const bool hearsNext = isPair || (aux->channelMode >= kModeStereo && aux->channelMode <= kModeRight);
            heard |= uint64_t(hearsNext ? 3 : 1) << slot;
            // Moves the instrument off level 0 once an aux plays one of its extra outputs. The aux
            // later copies this level in chooseAuxLevel(), so the two stay together.
            if (level == 0)
                level = m_extraLevel;
        }
        ++slot;
    }
    plug.extraOutputExclude = heard;
}

// Returns false if the stream is only processed while its input is.
bool RoutingGraph::followInput(RoutingNode& node, Long& level)
{
    RoutingNode* input = node.input;
    if (!input)
        return true;
    MDStream& stream = *node.stream;
    const MDStream& source = *input->stream;

    if (source.kind == kInputStream) {
        const bool worksOnInput = std::any_of(stream.chain.begin(), stream.chain.end(),
            [](const auto& plug) { return !(plug->routingFlags & MDPlug::kProcessesInput); });
        // Plug-ins without kProcessesInput restrict monitoring to times when the engine itself is
        // recording. With kFeatureDSPHost32 only monitoring makes the stream live; without that
        // feature, every stream that listens to an input is live.
        const bool monitors = (stream.monitor || m_timeStretchBus) && stream.recordEnabled
            && (!worksOnInput || m_parts.state.recordEnabled);
        if (!isOn(kFeatureDSPHost32) || monitors)
            level = m_live;
        if (worksOnInput && isOn(kFeatureDSPHost32)) {
            MDPlug& first = *stream.chain.front();
            const Long before = first.flags;
            level == m_live ? first.flags |= kPlugTooLate : first.flags &= ~kPlugTooLate;
            // The plug-in delays are only updated when the flag really changes, not with every
            // compilation.
            if (first.flags != before)
                CMDPelionInterface::UpdatePlugDelay();
        }
    } else if (source.kind == kInstStream && !source.timedEvents) {
        const RoutingNode* first = find(m_parts.streams.find(kInstStream, m_parts.sizes.numInstruments));
        level = first ? std::max(first->highestLevel(), 0) : level;
    } else if (source.kind == kBusStream) {
        // For the right stream of a linked pair the edge starts at the left one: with streams 4
        // and 5 linked, stream 5 adds the edge { 4, 5 }, and a walk from the bus marks both.
        RoutingNode* left = &node;
        if (!m_parts.state.stereoStreams && stream.index % 2 == 1)
            left = find(m_parts.streams.find(stream.kind, stream.index - 1));
        if (left) {
            const bool isPair = left != &node && left->neighbour && left->neighbour == left->linked;
            input->edges.insert(input->edges.begin(), { left, isPair ? left->neighbour : left, nullptr });
        }
        // The walk from the bus reaches the stream through the new edge. Only a kept stream is
        // walked on its own as well, so it runs even if nothing feeds the bus.
        return stream.kept != 0;
    } else {
        return true;
    }

    input->addLevel(level);
    // The hidden input stands for all surround channels, so the level must also reach each real
    // input behind it.
    if (input->stream == m_parts.surroundInput.get()) {
        for (int channel = 0; channel < kNumChannelSlots; ++channel) {
            if (RoutingNode* member = surroundInput(channel))
                member->addLevel(level);
        }
    }
    // A stream that is not mono, or has a linked partner, also needs the next input.
    if (input->neighbour && (stream.channelMode != kModeMono || stream.linked))
        input->neighbour->addLevel(level);
    return true;
}

// ---- Streams that belong together ----------------------------------------------------------------------------------

void RoutingGraph::joinPairs()
{
    // Both halves end up with the same number and the union of their levels: 0b001 and 0b100 give
    // 0b101 for both.
    for (RoutingNode* node : m_sorted) {
        RoutingNode* right = node->linked;
        if (!right)
            continue;
        right->order = node->order;
        right->levels = node->levels = node->levels | right->levels;
        right->usedByPlug = node->usedByPlug = node->usedByPlug || right->usedByPlug;
    }
}

// The master processes all surround outputs, so it runs on the highest of their levels.
void RoutingGraph::joinSurroundOutputs()
{
    RoutingNode* master = find(m_parts.streams.find(kMasterStream, 0));
    if (!isOn(kFeatureSurround) || !master || master->stream->chain.empty())
        return;
    const uint32_t format = GetChannelIDBitMask(TAudioBusFormat(m_parts.state.surroundFormat.get()));
    // Unassigned channels and those outside the format are ignored, and outputs without a level
    // count as -1, so the master gets at least level 0. Outputs on levels 1 and 3 put it on level
    // 3.
    Long level = 0;
    for (int channel = 0; channel < kNumChannelSlots; ++channel) {
        if (const RoutingNode* output = surroundOutput(channel); output && (format & 1U << channel))
            level = std::max(level, output->highestLevel());
    }
    master->addLevel(level);
}
