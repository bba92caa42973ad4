/*
 * Plays one block of one level at a time. Process() fetches the plan, lets level 0 clear the mix
 * memory ahead, runs the level's streams unless they are at rest, and moves the level's position
 * on. StreamProcessing() goes through the streams in plan order, and play() chooses a path by the
 * stream's kind. The paths hand an MDProcInfo from step to step: channel pointers with a format,
 * where kBusUnknown stands for silence. What must outlast a block is kept in each stream's
 * `playing` member, in the levels' positions and in m_rests.
 */
#include "kxaudioengine/Engine/Playing/StreamProcessor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kxaudioengine/Engine/Handoff/Claim.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/Playing/Mixing.h"
#include "kxaudioengine/Engine/Playing/PlugCall.h"
#include "kxaudioengine/Engine/Playing/PluginChain.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/Playing/Scrubbing.h"
#include "kxaudioengine/Engine/Playing/StreamInput.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/Clock.h"
#include "platform/base/UsableSample.h"

namespace {

// ---- From the input to the destinations ----------------------------------------------------------------------------

TAudioBusFormat formatOf(const ProcessBlock& block, TChannelMode mode)
{
    // The modes for the left or right channel fall under default, since one channel is left of the
    // signal then.
    switch (mode) {
    case kModeStereo: return kBusStereo;
    case kModeSurround: return TAudioBusFormat(block.parts.state.surroundFormat.get());
    default: return kBusMono;
    }
}

// Converts the signal according to the stream's channel mode.
void applyChannelMode(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal)
{
    if (!block.parts.state.stereoStreams || signal.format == kBusUnknown)
        return;
    if (stream.channelMode == kModeLeft || stream.channelMode == kModeRight) {
        // The later steps read a mono signal from channel 0, so the right channel has to move
        // there. A mono signal has no second channel to take and stays as it is.
        if (stream.channelMode == kModeRight && signal.format != kBusMono)
            signal.channels[0] = signal.channels[1];
        signal.format = kBusMono;
    }
    // The mode is only an upper limit: a surround signal in a stereo stream is reduced to stereo,
    // but a mono signal stays mono. The comparison relies on the formats being ordered from narrow
    // to wide.
    const TAudioBusFormat widest = formatOf(block, stream.channelMode);
    if (widest < signal.format)
        MDConvertBusFormat(block, signal, widest);
}

bool hasSound(const ProcessBlock& block, const PlannedStream* stream)
{
    // The mark belongs to the whole memory block, which can span several processing blocks, so
    // this can be true although the present part is silent.
    return stream && stream->memory && stream->memory->blockAt(block.position).isWritten();
}

// A plug-in that uses its side chain must also receive a main signal, even if that is silent.
void wakeBySideChain(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal)
{
    if (signal.format != kBusUnknown || !hasSound(block, stream.sideChain))
        return;
    // The samples come from the level's scratch buffer and are cleared first, as it may still hold
    // another stream's signal. From here on the stream counts as sounding, and its plug-ins run.
    signal.format = stream.linked ? kBusStereo : formatOf(block, stream.channelMode);
    signal.channels = block.scratch.mix.channels();
    clear(block, signal.channels, signal.format);
}

// The signal is passed by value: the pointers and the format that change here must not reach the
// next destination.
void sendOn(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo signal, bool isAudible,
            MDPlug* bounce)
{
    MDDelayLine* line = destination.delay;
    if (line && line->delay() > 0) {
        // After a pause, the delay line still contains the end of an earlier sound.
        if (destination.volume->reached[0].now() < 0)
            line->clear();
        // A narrower signal is widened so that each channel of the delay line gets input. The old
        // format is restored afterwards: a mono signal passes through a stereo line as two
        // channels, but is mixed as mono again.
        const TAudioBusFormat format = signal.format;
        if (format < line->format())
            MDConvertBusFormat(block, signal, line->format());
        line->process(signal.channels.data(), block.scratch.plug.channels().data(), block.frames);
        for (int slot = 0; slot < kNumChannelSlots; ++slot)
            signal.channels[size_t(slot)] = hasSlot(line->format(), slot) ? block.scratch.plug[slot] : nullptr;
        signal.format = format;
        // Even if this block is silent, the line may be putting out sound that entered it in
        // earlier blocks.
        isAudible = true;
    }
    AddToMix(block, destination, signal, isAudible, bounce);
}

// Measures the block's peak. A damaged signal is replaced by silence, as it would spread to all following streams and
// persist there. Silence must be measured as well, or else the meter would show the end of this sound together with the
// next one.
float measure(const ProcessBlock& block, MDStream& stream, MDProcInfo& signal)
{
    const float peak = LevelMeter(block, signal, stream);
    // The negated comparison is also true if the peak is not a number; `peak > kLoudestSample`
    // would let such a signal through.
    if (!(peak <= kLoudestSample)) {
        clear(block, signal.channels, signal.format);
        signal.format = kBusUnknown;
        return 0;
    }
    // StreamProcessing() compares this with the block's position, so that a stream which changes
    // levels does not play the same part twice.
    if (peak > 0)
        stream.playing.soundEnd = block.position + block.frames;
    return peak;
}

// Skips the stream in this block.
void rest(const ProcessBlock& block, const PlannedStream& planned)
{
    // An empty signal is measured in each resting block, so that the meter can fall. The volumes
    // need their new start only once, in the first of these blocks, which exchange() detects.
    LevelMeter(block, {}, *planned.stream);
    if (std::exchange(planned.stream->playing.isResting, true))
        return;
    for (const auto& destination : planned.destinations)
        destination.volume->startAnew();
}

void runPlugInsAndMix(const ProcessBlock& block, const PlannedStream& planned, MDProcInfo& signal)
{
    // The order matters: the side chain must wake the signal before the plug-ins run, and the loop
    // steps work on what the plug-ins have put out. The peak is measured last, so it covers all of
    // this, and a damaged signal is silenced before it reaches a destination.
    MDStream& stream = *planned.stream;
    wakeBySideChain(block, planned, signal);
    PluginProcess(block, planned, signal);
    removeOffsetOfLoop(block, planned, signal);
    stream.playing.isHowling = saturateLoop(block, planned, signal);
    // The first sound after a pause starts at its volume, without a ramp.
    if (std::exchange(stream.playing.isResting, false)) {
        for (const auto& destination : planned.destinations)
            destination.volume->startAnew();
    }
    takeDueLevels(block, stream.mainOutput().volume);

    const float peak = measure(block, stream, signal);
    if (signal.format == kBusUnknown) {
        // In silence there is nothing to mix, but the levels and pan controls that fall due in
        // this block are still taken, or else the next sound would start with outdated values.
        for (const auto& destination : planned.destinations)
            skipMix(block, *destination.volume);
        if (planned.panPlug)
            takeDueControls(block, *planned.panPlug);
        return;
    }

    stream.playing.lastFormat = signal.format;
    // Panning works on a copy of the signal's description, because destinations with postPan get
    // the panned signal and the others the signal before it. Without destinations, panning is left
    // out.
    MDProcInfo panned = signal;
    if (planned.panPlug && !planned.destinations.empty())
        ProcessPan(block, *planned.panPlug, panned);
    MDPlug* bounce = planned.bouncePlug;
    // The bounce plug-in goes to the first destination only: exchange() hands it over and leaves
    // null for the rest, so the stream is not recorded once per destination.
    for (const auto& destination : planned.destinations)
        sendOn(block, destination, destination.postPan ? panned : signal, peak > 0, std::exchange(bounce, nullptr));
}

// ---- Streams with a sound of their own -----------------------------------------------------------------------------

// Lets plug-ins continue in the stream's own memory, which is silent then.
void ringOn(const ProcessBlock& block, const PlannedStream& planned, MDProcInfo& signal)
{
    // The memory is silent but has no format of its own then, so the plug-ins continue in the
    // format of the last sound. A stereo reverb thus fades out in stereo.
    if (ringsOn(block, *planned.stream, signal))
        signal.format = TAudioBusFormat(planned.stream->playing.lastFormat.get());
}

// Marks the stream's memory, and that of the right stream of its pair, as containing sound.
void markSound(const ProcessBlock& block, const PlannedStream& planned)
{
    for (const PlannedStream* side : { &planned, planned.linked }) {
        // Each side has its own delayOffset, so the two streams of a pair may have to mark
        // different memory blocks.
        if (side && side->memory)
            side->memory->blockAt(block.position + side->delayOffset).markWritten(block.level);
    }
}

void playBus(const ProcessBlock& block, const PlannedStream& bus)
{
    MDProcInfo signal = ownSignal(block, bus);
    // Plug-ins and conversions may point the signal at other buffers. The pointers to the bus's
    // own memory are kept to copy the result back there below.
    const Channels own = signal.channels;
    // This first pass limits what was mixed into the bus, before its plug-ins get it. The state
    // that the stream keeps in isHowling comes from the second pass in runPlugInsAndMix().
    saturateLoop(block, bus, signal);
    ringOn(block, bus, signal);
    bus.stream->playing.isResting = false;  // the streams that feed the bus may already be sounding
    applyChannelMode(block, bus, signal);
    runPlugInsAndMix(block, bus, signal);
    if (signal.format == kBusUnknown || !bus.memory)
        return;

    // Auxes, side chains and the right stream of a pair read the bus from its memory.
    copy(block, signal.channels, own, signal.format);
    MDMem& memory = bus.memory->blockAt(block.position + bus.delayOffset);
    // Readers of a wider memory format, and the right stream of a pair, take channel 1 as well. It
    // would still hold the unprocessed mix if a mono result were copied to channel 0 alone.
    if (signal.format == kBusMono && (memory.format > kBusMono || bus.linked) && own[1])
        std::copy_n(own[0], block.frames, own[1]);
    // The format is only raised, as another part of the same memory block may already be wider. In
    // a pair each stream has its own memory, so it is left alone.
    if (!bus.linked)
        memory.format.raiseTo(signal.format);
    markSound(block, bus);
}

void playOutput(const ProcessBlock& block, const PlannedStream& output)
{
    MDProcInfo signal = ownSignal(block, output);
    // This is the output's own channel in its memory. It is noted before the plug-ins run, as the
    // meter and the volume below apply to this channel and not to the whole pair.
    float* const samples = signal.channels[0];
    ringOn(block, output, signal);
    output.stream->playing.isResting = false;
    if (output.alignment && signal.format != kBusUnknown)
        output.alignment->process(signal.channels.data(), signal.channels.data(), block.frames);
    if (!output.chain.empty()) {
        // An output without sound still runs its plug-ins if it is marked as kept or if its side
        // chain has sound.
        if (signal.format == kBusUnknown && (output.stream->kept || hasSound(block, output.sideChain)))
            signal.format = output.linked ? kBusStereo : kBusMono;
        // Plug-ins can produce sound from silence, so the memory is marked after they have run;
        // otherwise feedMirrors() would pass over this output.
        if (PluginProcess(block, output, signal) != kBusUnknown)
            markSound(block, output);
        // Copy mono to both sides.
        if (signal.format == kBusMono && output.linked && signal.channels[1])
            std::copy_n(signal.channels[0], block.frames, signal.channels[1]);
    }
    if (signal.format == kBusUnknown || !samples) {
        LevelMeter(block, {}, *output.stream);
        return;
    }

    output.stream->playing.lastFormat = signal.format;
    // The signal may be stereo here, but only this output's channel is measured.
    MDProcInfo channel { .format = kBusMono, .channels = { samples } };
    measure(block, *output.stream, channel);
    MulVolume(block, samples, output);
}

// The master's plug-ins process all surround outputs together.
void playMaster(const ProcessBlock& block, const PlannedStream& master)
{
    if (master.chain.empty())
        return;
    MDProcInfo signal { .format = TAudioBusFormat(block.parts.state.surroundFormat.get()), .source = &master,
        .sourceTwin = &master };
    // Slots without an output keep a null pointer. The others are marked as written in advance,
    // since a plug-in may put sound into an output that has been silent so far.
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        const PlannedStream* output = block.plan.surroundOutputs[size_t(slot)];
        if (!output || !output->memory)
            continue;
        MDMem& memory = output->memory->blockAt(block.position);
        memory.markWritten(block.level);
        memory.format.raiseTo(kBusMono);
        if (float* samples = memory.channel(0))
            signal.channels[size_t(slot)] = samples + output->memory->offsetOf(block.position);
    }
    // If the plug-ins narrow the format, they no longer fill some of the outputs. These still hold
    // the unprocessed signal and are silenced below, or it would be heard next to the processed
    // one.
    const Channels own = signal.channels;
    const TAudioBusFormat before = signal.format;
    if (PluginProcess(block, master, signal) == before)
        return;
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        if (hasSlot(before, slot) && !hasSlot(signal.format, slot) && own[size_t(slot)])
            std::fill_n(own[size_t(slot)], block.frames, 0.0F);
    }
}

void playInput(const ProcessBlock& block, const PlannedStream& input)
{
    // Without a complete block of input, neither plug-ins nor meters advance.
    if (!block.hasInput)
        return;
    MDProcInfo signal = ownSignal(block, input);
    // An enabled input is mixed into destinations like a track. Otherwise the plug-ins work on the
    // input's memory, and only the due levels and the meter are kept up to date.
    if (input.enabled) {
        input.stream->playing.isResting = false;
        runPlugInsAndMix(block, input, signal);
        return;
    }
    // Other streams read it directly from this memory.
    PluginProcess(block, input, signal);
    takeDueLevels(block, input.stream->mainOutput().volume);
    measure(block, *input.stream, signal);
    if (signal.format != kBusUnknown)
        input.stream->playing.lastFormat = signal.format;
}

// ---- All streams ---------------------------------------------------------------------------------------------------

// The signal of the previous stream in the list: the right stream of a pair uses its second channel.
struct LastSignal {
    const PlannedStream* stream = nullptr;
    MDProcInfo signal;
};

void play(const ProcessBlock& block, const PlannedStream& planned, LastSignal& last)
{
    // The last signal is emptied for each stream, and only a sounding audio or aux stream sets it
    // again. The right stream must therefore follow its left one directly in the plan.
    const LastSignal before = std::exchange(last, {});
    MDProcInfo signal { .source = &planned, .sourceTwin = &planned };
    switch (planned.kind) {
    case kBusStream: playBus(block, planned); return;
    case kOutputStream: playOutput(block, planned); return;
    case kMasterStream: playMaster(block, planned); return;
    case kInputStream: playInput(block, planned); return;
    case kInstStream:
        // The instrument stream with the first index after the instruments triggers this, before
        // its own signal is taken.
        if (planned.stream->index == block.parts.sizes.numInstruments)
            playReWireDevices(block);
        if (takeInstrumentSignal(block, planned, signal))
            runPlugInsAndMix(block, planned, signal);
        else
            rest(block, planned);
        return;
    case kAudioStream:
    case kAuxStream: break;
    }

    // If the left stream was at rest, there is no signal to take over, and the right one looks for
    // a signal of its own below.
    if (before.stream && before.stream->linked == &planned) {
        // Plug-ins may have reduced the pair to mono.
        const MDProcInfo& pair = before.signal;
        // If a pair with two different sources was reduced to mono, its one channel serves both
        // sides. If it is mono with one and the same source, the right side is silent; from stereo
        // upwards it takes channel 1.
        const bool isOneForBoth = pair.format == kBusMono && pair.source != pair.sourceTwin;
        signal.channels[0] = pair.channels[isOneForBoth ? 0 : 1];
        signal.format = isOneForBoth || pair.format >= kBusStereo ? kBusMono : kBusUnknown;
    } else {
        const bool isHeard = planned.kind == kAuxStream ? takeAuxSignal(block, planned, signal)
                                                        : takeTrackSignal(block, planned, signal);
        if (!isHeard) {
            rest(block, planned);
            return;
        }
        applyChannelMode(block, planned, signal);
    }
    runPlugInsAndMix(block, planned, signal);
    last = { &planned, signal };
}

// Increases count immediately, decreases gradually.
void averageProcessingTime(MDStream& stream, uint64_t time)
{
    const uint64_t before = stream.processingTime;
    // Falling from 6400 to 0 gives 6300 after one block, so a short peak stays visible for a
    // while.
    stream.processingTime = time > before ? time : (before * 63 + time) / 64;
}

// Returns true in the last block. The host thread may start the countdown anew at any time.
bool countDown(std::atomic<Long>& blocksLeft)
{
    Long left = blocksLeft;
    // If the host thread sets a new count between the two lines, the exchange fails and that count
    // stays untouched. From 3, the calls leave 2, 1 and 0, and the third returns true.
    return left > 0 && blocksLeft.compare_exchange_strong(left, left - 1) && left == 1;
}

// Whether the stream had a signal in this block, or is about to change without an event.
bool isBusy(const ProcessBlock& block, const PlannedStream& planned)
{
    const MDStream& stream = *planned.stream;
    // Audio tracks always count as busy, so a level that plays one does not come to rest.
    return stream.playing.signalEnd > block.position || stream.activity.load().tail >= 0 || planned.bouncePlug
        || planned.kind == kAudioStream || (planned.kind == kOutputStream && hasSound(block, &planned));
}

}  // namespace

// Whether the level's streams can be skipped: after two seconds of silence, when controllers, fades and meters have
// settled.
bool StreamProcessor::isAtRest(const RoutingPlan& plan, size_t level) const
{
    // An empty level has nothing to do, except level 0 with a node master: StreamProcessing() has
    // to start and end the nodes' block each time.
    if (plan.levels[level].empty())
        return !(level == 0 && m_parts.nodeMaster);
    const Rest& rest = m_rests[level];
    const auto& state = m_parts.state;
    // Streams that play by themselves are asked every time, because they can begin to sound
    // without any change being counted.
    return state.levelPos[level] >= rest.begin && rest.plan == plan.number && rest.changes == state.numChanges
        && std::ranges::none_of(plan.selfStarters[level], [](const auto* aux) { return playsByItself(*aux); });
}

void StreamProcessor::StreamProcessing(const ProcessBlock& block)
{
    // The count is read before the streams play. A change that arrives during the block then
    // differs from the stored number, and the level does not rest on outdated data.
    const uint32_t changes = m_parts.state.numChanges;
    NodeMaster nodes = block.level == 0 ? m_parts.nodeMaster : nullptr;
    if (nodes) {
        const unsigned mode = m_parts.state.synchronous ? 2 : m_parts.state.runState > 0 ? 3 : 0;
        CMDNodeInterface::StartBlock(nodes, wrapped(block.position), block.frames, mode);
    }

    LastSignal last;
    uint64_t start = nanosecondsNow();
    bool isSilent = !nodes;
    for (const PlannedStream* planned : block.plan.levels[size_t(block.level)]) {
        MDStream& stream = *planned->stream;
        // Waiting streams are left out, except in the block that resets the controllers, which
        // they need as well.
        if (stream.isWaiting && !block.resetsControllers)
            continue;
        const Claim use(stream.isPlaying);
        // A stream that was moved here from a lower level may already have played sound further ahead.
        if (!use || stream.isHeld || stream.playing.soundEnd > block.position) {
            isSilent = false;
            continue;
        }
        play(block, *planned, last);
        isSilent = isSilent && !isBusy(block, *planned);
        // One clock reading ends this stream's time and starts the next one's. The time spent on
        // skipped streams is added to the next stream that plays.
        const uint64_t now = nanosecondsNow();
        averageProcessingTime(stream, now - std::exchange(start, now));
    }

    if (nodes)
        CMDNodeInterface::EndBlock(nodes);

    Rest& rest = m_rests[size_t(block.level)];
    // Sound, a new plan or a counted change moves the start of rest to two seconds after this
    // block's position: 96000 frames at 48000 Hz. In silence it stays where it is, until the
    // level's position reaches it.
    if (!isSilent || rest.plan != block.plan.number || rest.changes != changes)
        rest = {block.plan.number, changes, block.position + 2 * m_parts.state.sampleRate};
    // Streams on higher levels receive this signal.
    if (!isSilent && block.level < kDeviceLevel)
        m_parts.state.countChange();
}

// ---- Blocks and levels ---------------------------------------------------------------------------------------------

Long StreamProcessor::allocate()
{
    for (size_t level = 0; level < m_scratch.size(); ++level) {
        if (!m_scratch[level].allocate(m_parts.sizes.levelBlock[level]))
            return kMemFullErr;
    }
    // There is room for each bus and output, so that findUncleared() does not have to allocate
    // memory during playback.
    m_uncleared.reserve(size_t(m_parts.sizes.numBuses + m_parts.sizes.numOutputs));
    return 0;
}

void StreamProcessor::reset(Position start)
{
    m_inputPos.fill(start);
    m_rests.fill({});
    m_planOfUncleared = 0;
    m_scrubPos = double(start);
    m_parts.state.loopsOpenUntil = start;
    for (size_t level = 0; level < kNumLevels; ++level) {
        m_parts.state.levelPos[level] = start;
        m_parts.state.levelLate[level] = false;
    }
    m_parts.streams.forEach([](MDStream& stream) {
        stream.playing.soundEnd = 0;
        stream.playing.signalEnd = 0;
        stream.playing.eventsEnd = 0;
        stream.meters.read = stream.meters.write = 0;
        stream.meters.entries.front() = {};
    });
}

ProcessBlock StreamProcessor::nextBlock(eProcessLevel level, const RoutingPlan& plan)
{
    const auto index = size_t(level);
    ProcessBlock block { m_parts, plan, m_scratch[index], level, m_parts.state.levelPos[index],
        m_parts.sizes.levelBlock[index] };
    block.inputPosition = m_inputPos[index];
    // The input must cover the whole block: with 100 frames available and a block of 128, there is
    // no input yet.
    block.hasInput = m_parts.state.inputPos - block.inputPosition >= block.frames;
    if (level == m_parts.sizes.liveLevel() && isScrubbing(m_parts.state)) {
        block.scrubFrom = m_scrubPos;
        // This is the distance on the timeline per output frame: a scrub rate of 24000 at 48000 Hz
        // gives 0.5.
        block.scrubStep = double(m_parts.state.scrubRate) / m_parts.state.sampleRate;
    }
    return block;
}

void StreamProcessor::finish(const ProcessBlock& block)
{
    // The position in the input waits if the block had none, so that input which comes late is
    // read by a later block. The level's position moves on in any case.
    if (block.hasInput)
        m_inputPos[size_t(block.level)] += block.frames;
    m_parts.state.levelPos[size_t(block.level)] = block.position + block.frames;
}

void StreamProcessor::Process(eProcessLevel level, PlanReader& reader)
{
    const PlanPass pass(reader);
    ProcessBlock block = nextBlock(level, pass.plan());
    if (level == 0)
        clearAhead(block);
    if (level == kDeviceLevel)
        clearTimeStretchBus(block);
    // The level is checked first, so the count goes down once per block of the live level and not
    // with the other levels.
    block.resetsControllers = level == m_parts.sizes.liveLevel() && countDown(m_parts.state.midiResetCountdown);
    if (!isAtRest(pass.plan(), size_t(level))) {
        if (CMDPelionInterface::GlobalCentOffsets_Changed(level))
            block.tuning = CMDPelionInterface::GlobalCentOffsets();
        StreamProcessing(block);
    }
    // The mirrors are fed after the plan's last level, when no further stream adds to the outputs.
    // This also happens if the level itself is at rest.
    if (level == lastLevel(pass.plan()))
        feedMirrors(block);
    if (level == m_parts.sizes.liveLevel()) {
        // Scrubbing starts at the transport's position.
        m_scrubPos =
            isScrubbing(m_parts.state) ? m_scrubPos + block.frames * block.scrubStep : block.position + block.frames;
        // While scrubbing, a block of 128 frames at a step of 0.5 advances by 64. Rounding down
        // also keeps the direction for positions before zero, where a plain conversion would round
        // up.
        m_parts.state.scrubPos = Position(std::floor(m_scrubPos));
    }
    finish(block);
}

void StreamProcessor::skip(eProcessLevel level, PlanReader& reader)
{
    const PlanPass pass(reader);
    // Only the positions advance: nothing is played or cleared, and the scrub position stays.
    finish(nextBlock(level, pass.plan()));
}

// Level 0 is the first to reach each part of the timeline, so it clears the mix buffers there; all mixing only adds to
// them. It clears only its own block at a time, as it runs on the device thread while it has no streams.
void StreamProcessor::clearAhead(const ProcessBlock& block)
{
    // The list holds for one memory block and one plan. At offset 256 with 128 frames, the buffers
    // are cleared up to 384.
    const Long offset = offsetInBlock(block.position, m_parts.sizes.memBlockLen);
    if (offset == 0 || m_planOfUncleared != block.plan.number)
        findUncleared(block);
    for (MDMem* memory : m_uncleared)
        memory->clearUpTo(offset + block.frames);
}

void StreamProcessor::findUncleared(const ProcessBlock& block)
{
    m_uncleared.clear();
    m_planOfUncleared = block.plan.number;
    for (const StreamKind kind : { kBusStream, kOutputStream }) {
        for (const PlannedStream* stream : block.plan.ofKind[size_t(kind)]) {
            if (!stream->memory || stream == block.plan.timeStretchBus)
                continue;
            MDMem& memory = stream->memory->blockAt(block.position);
            // Only the start of a memory block begins a new round of clearing. After a change of
            // plan in its middle, the progress so far is kept, or else sound that is already mixed
            // there would be erased.
            if (stream->memory->offsetOf(block.position) == 0) {
                memory.beginClearing();
                memory.position = block.position;
            }
            if (memory.cleared >= memory.frames)
                continue;
            // If the list is full, the rest of this buffer is cleared at once; growing the list
            // would allocate memory on the playing thread.
            if (m_uncleared.size() < m_uncleared.capacity())
                m_uncleared.push_back(&memory);
            else
                memory.clearUpTo(memory.frames);
        }
    }
}

// Only level 7 uses the bus that bypasses time stretching.
void StreamProcessor::clearTimeStretchBus(const ProcessBlock& block)
{
    const PlannedStream* bus = block.plan.timeStretchBus;
    if (!bus || !bus->memory)
        return;
    MDMem& memory = bus->memory->blockAt(block.position);
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        if (float* samples = memory.channel(slot))
            std::fill_n(samples + bus->memory->offsetOf(block.position), block.frames, 0.0F);
    }
}

// Copies outputs 0 and 1 to their mirror outputs.
void StreamProcessor::feedMirrors(const ProcessBlock& block)
{
    const auto& outputs = block.plan.ofKind[kOutputStream];
    // The loop ends at the first output without a mirror, so output 1 is copied only if output 0
    // has a mirror too.
    for (size_t side = 0; side < 2 && side < outputs.size() && outputs[side]->mirror; ++side) {
        const PlannedStream& mirror = *outputs[side]->mirror;
        const float* from = ownSignal(block, *outputs[side]).channels[0];
        float* to = ownSignal(block, mirror).channels[0];
        if (!from || !to || !hasSound(block, outputs[side]))
            continue;
        // The samples are added, so whatever is already mixed into the mirror output remains.
        add(to, from, block.frames);
        mirror.memory->blockAt(block.position).markWritten(block.level);
    }
}
