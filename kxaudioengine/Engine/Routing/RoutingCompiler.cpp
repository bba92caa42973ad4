/*
 * Rebuilds the routing whenever it is out of date and hands the result to the real-time threads.
 * compile() creates a fresh graph, fills in the plug-in latencies, defuses feedback, and computes
 * the delays that align all signals at the device. Only then are the processing levels listed,
 * adapted to the low-latency mode and spread over the threads, as each step relies on the results
 * of the ones before. The plan is written from graph and levels, and the streams and the host
 * learn of the outcome after it has been published. WatchMPLoad() triggers the same process when
 * the load has become uneven.
 */
#include "kxaudioengine/Engine/Routing/RoutingCompiler.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/Routing/LoadSpread.h"
#include "kxaudioengine/Engine/Routing/PlanChange.h"
#include "kxaudioengine/Engine/Routing/PlanWriter.h"

namespace {

bool isOn(EFeatureFlag feature) { return CMDConfiguration::IsFeatureEnabled(feature); }

// Sets `line` to a delay line with this delay, or to null. Never modifies an existing line, as the running plan may use
// it.
void setDelay(std::shared_ptr<MDDelayLine>& line, Long delay, TAudioBusFormat format)
{
    if (delay < 1) {
        // The running plan keeps its own share of a line that is dropped or replaced here.
        line.reset();
    } else if (!line || line->delay() != delay || line->format() != format) {
        line = std::make_shared<MDDelayLine>(format);
        // If the line cannot be set up, the signal goes on undelayed.
        if (line->SetDelay(delay, true) != 0)
            line.reset();
    }
}

// The part of a plug-in's latency that is compensated: at most one second.
Long latencyOf(MDPlug& plug, Long sampleRate) { return std::clamp(plug.PlugInfo(kInfoLatency), 0, sampleRate); }

// A stream without a level counts as level 0, so that the result can serve as an index.
Long levelOf(const RoutingNode& node) { return std::max(node.highestLevel(), 0); }

// ---- Latencies -----------------------------------------------------------------------------------------------------

// The latency that a stream's plug-ins add to the live signal. Tracks and instruments start earlier instead.
Long plugLatency(const EngineParts& parts, MDStream& stream)
{
    const bool compensated
        = parts.preferences.compensateAll && stream.kind != kAudioStream && stream.kind != kInstStream;
    Long sum = 0;
    for (const auto& plug : stream.chain) {
        const Long latency = compensated ? latencyOf(*plug, parts.state.sampleRate) : 0;
        // Such plug-ins get no bypass delay, so their latency disappears with them. All others
        // count even if their flags are set, because the bypass delay then takes the place of
        // their latency. If an output has plug-ins with 64, 128 and 32 samples and the second one
        // drops out, the sum is 96 instead of 224.
        const bool dropsOut =
            stream.kind == kOutputStream && (isOn(kFeatureDSPHost32) || plug.get() == findTimeStretch(&stream));
        if (!dropsOut || plug->flags == 0)
            sum += latency;
        setDelay(plug->bypassDelay, dropsOut ? 0 : latency, plug->inputBusFormat[0]);
    }
    return sum;
}

// An instrument's extra output is not delayed by the instrument's effects, so an aux that it feeds is ahead by their
// latency.
Long headStart(const EngineParts& parts, MDStream& stream)
{
    const auto source = stream.sourcePlug.lock();
    if (!source || !source->stream)
        return 0;
    const bool wholeChain = CMDConfiguration::GetIntPreference(kPrefChainLookAhead, 0) != 0;
    const auto& chain = source->stream->chain;
    Long sum = 0;
    // Starts at the source plug-in itself. A generator of 256 samples followed by effects of 64
    // and 100 gives a head start of 164 with the whole chain, and 0 without it, since the loop
    // then ends after the generator.
    for (auto plug = std::find(chain.begin(), chain.end(), source); plug != chain.end(); ++plug) {
        const Long latency = latencyOf(**plug, parts.state.sampleRate);
        // The mark is also set on plug-ins that do not count at present, because the head start
        // changes as soon as their flags do.
        if (latency > 0 && !(*plug)->isGenerator) {
            (*plug)->routingFlags |= MDPlug::kBypassChangesLatency;
            sum += (*plug)->flags == 0 ? latency : 0;
        }
        if (!wholeChain)
            break;
    }
    return sum;
}

// Propagates a delay to all streams that this one feeds. Each keeps the longest delay.
void delayDestinations(RoutingGraph& graph, const EngineParts& parts, RoutingNode* node, Long delay, Long pass)
{
    if (!node)
        return;
    // Raised before the check of the pass, so that a second way to this node still counts. The
    // check ends the recursion in loops; what it holds back is passed on when compensateLatency()
    // starts a pass from this node.
    node->upstreamDelay = std::max(node->upstreamDelay, delay);
    if (node->pass == pass)
        return;
    node->pass = pass;
    // From here on, `delay` is that at the destinations: a node reached after 100 samples with 64
    // of its own passes on 164.
    delay += node->plugLatency;
    for (const auto& edge : node->edges) {
        delayDestinations(graph, parts, edge.first, delay, pass);
        if (edge.second != edge.first)
            delayDestinations(graph, parts, edge.second, delay, pass);
    }
    // The surround outputs are not reached through the master's edges, so those in the current
    // format are visited here.
    if (node->stream->kind == kMasterStream && delay > 0) {
        const uint32_t format = GetChannelIDBitMask(TAudioBusFormat(parts.state.surroundFormat.get()));
        for (int channel = 0; channel < kNumChannelSlots; ++channel) {
            if (format & 1U << channel)
                delayDestinations(graph, parts, graph.surroundOutput(channel), delay, pass);
        }
    }
}

// Delays the signals at a destination so that they match the slowest one.
void delaySends(RoutingGraph& graph, const RoutingNode& node)
{
    MDStream& stream = *node.stream;
    // A track that only plays files starts earlier instead.
    const bool canWait = stream.kind != kAudioStream || stream.channelIDMask || stream.recordEnabled;
    for (auto& send : stream.sends) {
        const RoutingNode* destination = graph.find(send.destination);
        Long delay = 0;
        // Sends to an earlier stream get no delay, as feedback cannot be aligned. Otherwise, if
        // the slowest signal arrives after 300 samples and this one after 100 + 64, the send waits
        // for the remaining 136.
        if (destination && destination->order >= node.order && canWait)
            delay = destination->upstreamDelay - node.upstreamDelay - node.plugLatency;
        // A send after the panner carries the panner's output format, and the line must match it.
        const bool panned = !stream.panChain.empty() && send.postPan;
        setDelay(send.delayLine, delay, panned ? stream.panChain.front()->outputBusFormat[0] : kBusStereo);
    }
}

// Finds the streams that hear themselves. Streams that feed no other are not in a loop, nor are those that no other
// feeds; without them, the same holds for their neighbours, and so on.
void findLoops(RoutingGraph& graph)
{
    const auto& streams = graph.sorted();
    for (RoutingNode* node : streams)
        node->isInLoop = node->active;
    std::vector<bool> isFed(graph.nodes().size());
    // Repeats until a round removes nothing. If A feeds B, B and C feed each other, and C also
    // feeds D, the first round removes D, which feeds nothing, and A, which nothing feeds. The
    // second round changes nothing and leaves B and C.
    for (bool hasChanged = true; std::exchange(hasChanged, false);) {
        isFed.assign(isFed.size(), false);
        const auto takeAwayUnless = [&](RoutingNode* node, bool stays) {
            hasChanged = hasChanged || (node->isInLoop && !stays);
            node->isInLoop = node->isInLoop && stays;
        };
        for (RoutingNode* node : streams) {
            bool feedsOther = false;
            for (const auto& edge : node->edges) {
                for (const RoutingNode* next : {edge.first, edge.second}) {
                    if (node->isInLoop && next && next->isInLoop)
                        feedsOther = isFed[next->stream->routingIndex] = true;
                }
            }
            takeAwayUnless(node, feedsOther);
        }
        for (RoutingNode* node : streams)
            takeAwayUnless(node, isFed[node->stream->routingIndex]);
    }
}

}  // namespace

// ---- Compiling -----------------------------------------------------------------------------------------------------

void RoutingCompiler::compileIfNeeded()
{
    if (m_pending)
        compile(false);
}

void RoutingCompiler::compile(bool rebalance)
{
    // Cleared at the start, so that a request made while compiling stays pending.
    m_pending = false;
    auto& parts = m_engine.parts();
    // The outputs must exist before the graph is built from the engine's parts.
    makeSurroundOutputs();

    RoutingGraph graph(parts);
    for (RoutingNode* node : graph.sorted()) {
        node->active = node->levels != 0;
        if (node->active) {
            node->plugLatency = plugLatency(parts, *node->stream);
            // Negative, because the signal is ahead of the others; delayDestinations() starts from
            // this value.
            node->upstreamDelay = -headStart(parts, *node->stream);
        }
    }
    breakFeedback(graph);
    const Long totalDelay = compensateLatency(graph);

    // Listed only now, because breakFeedback() can move streams to another level.
    RoutingLevels levels = listLevels(graph);
    LowLatencyChanges changes = followLowLatencyMode(graph, levels, totalDelay);
    changes.ofOffsets = offsetPastTimeStretch(graph, totalDelay) || changes.ofOffsets;
    spreadLoad(parts, levels, rebalance);
    auto plan = writePlan(parts, graph, levels);
    // The plan can no longer be changed once changePlan() has taken it.
    plan->totalDelay = totalDelay;
    changePlan(parts, std::move(plan));
    tellStreams(graph, changes);
}

// Gives each surround channel the output stream that the host assigned to it.
void RoutingCompiler::makeSurroundOutputs()
{
    if (!isOn(kFeatureSurround))
        return;
    for (int channel = 0; channel < kNumChannelSlots; ++channel) {
        const Long assigned = CMDConfiguration::GetIntPreference(kPrefSurroundOutput, channel);
        m_engine.makeOutput(assigned < 0 ? 255 : assigned);
    }
}

// A stream that feeds an earlier one is delayed by one live block, and so runs on the live level.
void RoutingCompiler::breakFeedback(RoutingGraph& graph)
{
    const auto& sizes = m_engine.parts().sizes;
    const Long live = sizes.threadLevels;
    const Long liveBlock = sizes.levelBlock[size_t(live)];
    Long pass = 0;
    bool hasLoop = false;
    for (RoutingNode* node : graph.sorted()) {
        if (!node->active)
            continue;
        for (const auto& edge : node->edges) {
            const StreamKind kind = edge.first->stream->kind;
            // One side of the pair is enough to make the way a feedback path. Only ways to buses
            // and auxes are treated.
            const bool isBack = edge.first->order < node->order || edge.second->order < node->order;
            if (!isBack || (kind != kBusStream && kind != kAuxStream))
                continue;
            hasLoop = true;
            // Offsets add up: with live blocks of 64 frames, a bus that two later streams feed
            // ends at -128. A linked partner copies the offset of the first side, so that both
            // channels stay together.
            edge.first->delayOffset -= liveBlock;
            if (edge.second != edge.first) {
                edge.second->delayOffset = edge.second == edge.first->linked ? edge.first->delayOffset
                                                                             : edge.second->delayOffset - liveBlock;
            }
            // Only a stream with longer blocks than the live level has to move. The passes count
            // down from -1, far from those of compensateLatency(), which count up from INT32_MIN.
            if (sizes.levelBlock[size_t(levelOf(*node))] > liveBlock)
                graph.walk(node, -1000, --pass, live, 0);
        }
    }
    if (hasLoop)
        findLoops(graph);
}

// Aligns all signals at the device. Returns the total latency.
Long RoutingCompiler::compensateLatency(RoutingGraph& graph)
{
    auto& parts = m_engine.parts();
    Long pass = INT32_MIN;
    // Linked partners must have equal latencies before any delay is propagated, or their channels
    // would drift apart.
    for (RoutingNode* node : graph.sorted()) {
        if (node->active && node->linked)
            node->linked->plugLatency = node->plugLatency;
    }
    // Follows the sorted order, so that a node has received the delays of earlier streams before
    // it passes on its own.
    for (RoutingNode* node : graph.sorted()) {
        if (node->active)
            delayDestinations(graph, parts, node, node->upstreamDelay, ++pass);
    }

    Long total = 0;
    // Needs a loop of its own, as the sends are aligned to upstream delays that are final only
    // after all passes. Outputs used by a plug-in do not affect the total.
    for (const RoutingNode* node : graph.sorted()) {
        if (node->stream->kind != kOutputStream)
            delaySends(graph, *node);
        else if (node->active && !node->usedByPlug)
            total = std::max(total, node->upstreamDelay + node->plugLatency);
    }

    const RoutingNode* before = nullptr;
    const Long device = m_engine.DrvGetInfo(kDrvOutputLatency);
    for (RoutingNode* node : graph.sorted()) {
        MDStream& stream = *node->stream;
        if (stream.kind == kOutputStream) {
            // An output that arrives after 300 samples waits 64 if the slowest takes 364. The
            // second output of a linked pair gets no line, since that of the first is stereo; this
            // relies on the partners being neighbours in the sorted order.
            const bool waits = node->active && !node->usedByPlug && !(before && before->linked == node);
            setDelay(stream.alignmentDelay, waits ? total - node->upstreamDelay - node->plugLatency : 0,
                node->linked ? kBusStereo : kBusMono);
        }
        before = node;
        if (!node->active)
            continue;

        // The time from the stream's input to the device. With a device latency of 256, a total of
        // 364, an upstream delay of 100 and no offset by the host, it is 520; plug-ins of 64
        // samples leave a timeOffset of 456.
        Long ahead = device + total - node->upstreamDelay + stream.timeOffset;
        node->timeOffset = ahead - node->plugLatency;
        for (const auto& plug : stream.chain) {
            // The position told to a plug-in is that at its output. Without a bypass delay, as in
            // tracks and instruments, the latency that the plug-in reports is used.
            ahead -= plug->bypassDelay ? plug->bypassDelay->delay() : plug->PlugInfo(kInfoLatency);
            if (ahead != plug->latencyPosition)
                plug->SetLatencyPosition(ahead);
        }
    }
    return total;
}

RoutingLevels RoutingCompiler::listLevels(const RoutingGraph& graph) const
{
    RoutingLevels levels;
    for (RoutingNode* node : graph.sorted()) {
        MDStream& stream = *node->stream;
        bool isProcessed = node->active;
        if (stream.kind == kBusStream)
            isProcessed = isProcessed && (stream.enabled || stream.bouncePlug);
        else if (stream.kind == kInputStream && !isOn(kFeatureReducedEngine))
            isProcessed = isProcessed && (stream.enabled || stream.recordTarget);
        // Appending in sorted order keeps sources ahead of their destinations within a level.
        // Streams that are skipped have their meters cleared, as no processing would update them.
        if (isProcessed)
            levels[size_t(levelOf(*node))].push_back(node);
        else
            stream.meterOut = {};
    }
    return levels;
}

LowLatencyChanges RoutingCompiler::followLowLatencyMode(RoutingGraph& graph, const RoutingLevels& levels,
                                                        Long totalDelay)
{
    auto& parts = m_engine.parts();
    const auto& state = parts.state;
    const bool wasOn = m_isLowLatency;
    // Scrubbing and offline bounces suspend the mode even if the host has it switched on.
    m_isLowLatency = parts.preferences.lowLatency && !state.scrubEnabled && !state.offlineBounce;
    if (m_isLowLatency)
        return shortenLiveWays(parts, graph, levels, totalDelay);
    if (wasOn)
        endLowLatency(graph);
    // Both changes are reported once, in the first compilation after the mode has ended.
    return { wasOn, wasOn };
}

// Sets the time offset between live streams and time-stretched streams, whose events are due later. Returns whether it
// has changed.
bool RoutingCompiler::offsetPastTimeStretch(const RoutingGraph& graph, Long totalDelay)
{
    const bool stretches = graph.timeStretchBus() != nullptr;
    // When the time-stretch bus has disappeared, one more run is needed to set the offsets back to
    // 0. After that, the function returns here.
    if (!stretches && !std::exchange(m_stretchedTime, false))
        return false;
    m_stretchedTime = stretches;
    const auto& state = m_engine.parts().state;
    // Converts the delay to time before stretching: 4800 samples at 48000 Hz with a current rate
    // of 24000 give -9600. The product is formed in 64 bits, as it can exceed 32, and the lower
    // limit prevents a division by zero.
    const auto offset = -Long(int64_t(totalDelay) * state.sampleRate / std::max(state.currentRate.get(), 1));
    bool isNew = false;
    for (const RoutingNode* node : graph.sorted()) {
        const bool isPast = stretches && node->hasLevel(kDeviceLevel) && node->stream->kind != kInputStream;
        const Long now = isPast ? offset : 0;
        isNew = isNew || node->stream->lowLatencyOffset != now;
        node->stream->lowLatencyOffset = now;
    }
    return isNew;
}

// Stores the results in the streams, and notifies the host if the latency of instruments has changed.
void RoutingCompiler::tellStreams(const RoutingGraph& graph, const LowLatencyChanges& changes)
{
    const Long live = m_engine.parts().sizes.threadLevels;
    bool isTimeNew = changes.ofOffsets;
    for (const RoutingNode* node : graph.sorted()) {
        MDStream& stream = *node->stream;
        const bool isLive = node->active && levelOf(*node) >= live;
        // Compared before isLive is overwritten. Only instruments count here, though the state is
        // stored for all sorted streams.
        isTimeNew = isTimeNew || (stream.kind == kInstStream && isLive != stream.isLive);
        stream.isLive = isLive;
        stream.routedLevels = node->levels;
        stream.isPlanned = node->active;
        stream.isPastTimeStretch = node->active && graph.timeStretchBus() && levelOf(*node) == kDeviceLevel;
    }
    if ((!isTimeNew && !changes.ofPlugIns) || !CMDPelionInterface::IsvsongPresent())
        return;
    if (isTimeNew)
        CMDPelionInterface::MDalmmess(kAlmLatencyChanged);
    CMDPelionInterface::UpdateAudioThruInstParameter();
    if (changes.ofPlugIns)
        CMDPelionInterface::UpdatePlugDelay();
}

void RoutingCompiler::WatchMPLoad()
{
    auto& parts = m_engine.parts();
    if (gCPU2InUse == 0 || parts.state.offlineBounce)
        return;
    bool wasLate = false;
    // The exchange comes first in the expression, so that every flag is reset even after a late
    // level has been found.
    for (auto& late : parts.state.levelLate)
        wasLate = late.exchange(false) || wasLate;
    const uint32_t now = MD::GetTickCount();
    // A late level is examined at once. Otherwise the balance is checked only while the engine
    // runs, and not before 30 ticks have passed since the last check.
    if (!wasLate && (parts.state.runState == 0 || now - m_lastLoadCheck < 30))
        return;
    m_lastLoadCheck = now;
    if (isUnbalanced(parts))
        compile(true);
}

Long CheckForChannelMemory(MDStream& stream, uint32_t channels)
{
    // Adds only channels beyond stereo, and only to a memory that has the second channel already.
    // With a stereo mask of 3, a request for 0x3F adds 0x3C. Having nothing to add counts as
    // success; kMemFullErr means that the channels could not be added.
    const uint32_t stereo = GetChannelIDBitMask(kBusStereo);
    if (!stream.memory || !(channels & ~stereo) || !(stream.memory->channels() & 2))
        return 0;
    return stream.memory->addChannels(channels & ~stereo) ? 0 : kMemFullErr;
}
