// Prepares the engine for playback: streams, plug-ins, and the levels that run ahead of the device.
#include <algorithm>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"
#include "kxaudioengine/Engine/Routing/RoutingGraph.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace {

void send(MDPlug& plug, midi::Kind kind, int channel, int data1, int data2)
{
    const MidiRegion event {.status = midi::statusOf(kind, channel), .data1 = uint8_t(data1), .data2 = uint8_t(data2)};
    plug.MidiEvent(&event, false);
}

// Plays all queued events, and ends all sounding notes.
void endNotes(MDPlug& plug, MidiEventQueue& queue)
{
    // Events are played in queue order, each from a copy marked as immediate, since their due
    // positions no longer matter. Note-offs that were still waiting thus arrive before the
    // remaining notes are ended.
    while (const auto* waiting = queue.first()) {
        MidiRegion event = *waiting;
        event.time = kAtOnce;
        plug.MidiEvent(&event, false);
        queue.pop(false);
    }
    for (size_t key = 0; key < queue.noteChannels.size(); ++key) {
        for (int channel = 0; channel < midi::channelCount; ++channel) {
            // Each key has one bit for each channel. Bits 0 and 9 at key 60 send two note-ons with
            // velocity 0, which MIDI defines as note-off. Clearing the entry afterwards prevents
            // ending the notes twice.
            if (queue.noteChannels[key] & 1U << channel)
                send(plug, midi::NoteOn, channel, int(key), 0);
        }
        queue.noteChannels[key] = 0;
    }
}

// Applies all scheduled changes at once.
void finishChanges(MDStream& stream, EventCells& cells)
{
    for (auto& send : stream.sends) {
        send.volume.changes.clear(cells);
        // The scheduled changes are dropped first, then the volume is set to the levels stored in
        // it.
        send.volume.setLevels(send.volume.levelLeft, send.volume.levelRight);
    }
    for (const auto& plug : stream.chain) {
        // The limit of INT64_MAX takes every change, whatever its position. They are applied in
        // turn, so the last value for a control wins, and the counterpart on the other machine
        // gets the same values.
        while (EventCell* change = plug->controlChanges.takeBefore(INT64_MAX)) {
            plug->SetControlValue(short(change->first), change->second);
            if (plug->nodeTwin)
                plug->nodeTwin->SetControlValue(short(change->first), change->second);
            cells.giveBack(change);
        }
    }
}

// How far a level runs ahead of the device, in frames.
Long leadOf(Long level, const EngineSizes& sizes, const EngineState& state)
{
    if (level == kDeviceLevel)
        return 0;
    // Higher level numbers get a shorter lead. If gCPU2InUse is 7 or less, level 1 gets 3 - 1 = 2
    // blocks, doubled to 4 for blocks below 1024. With 512 frames that is 2048, or 4096 if the
    // sample rate is twice the device rate.
    int64_t blocks = (gCPU2InUse > 7 ? 7 : 3) - level;
    if (sizes.levelBlock[0] < 1024)
        blocks *= 2;
    if (sizes.threadLevels == 6) {
        if (level == 6)
            blocks = settings::value("MD_MulBelowIRQLevelLookAhead").toInt(1);
        // With six thread levels, the subtraction above can reach zero or less, and each level
        // needs at least one block of lead. In other configurations a negative lead becomes 0 in
        // the clamp below.
        blocks = std::max<int64_t>(blocks, 1);
    }
    int64_t frames = blocks * sizes.levelBlock[size_t(level)];
    if (state.deviceRate > 0 && state.sampleRate != state.deviceRate)
        frames = frames * state.sampleRate / state.deviceRate;
    // The lead must leave room for one block in the stream memory, or a level would overwrite
    // samples that are still to be read.
    return Long(std::clamp<int64_t>(frames, 0, sizes.memBlockLen - sizes.levelBlock[0]));
}

// Feeds silence to a time-stretching plug-in until its buffers are filled.
void preRoll(MDPlug& plug, Long block, Long sampleRate)
{
    constexpr Long kAsItIs = 24000;
    if (plug.flags != 0 || plug.GetControlValue(1) == kAsItIs)
        return;
    // The setting is in seconds, 1 by default. A value of 0 turns the pre-roll off.
    const auto frames = Long(settings::value("MD_PitchPreProcessTime").toDouble(1) * sampleRate);
    if (frames < 1)
        return;
    // Two input and two output channels, each one block long. The output is thrown away.
    std::array<std::vector<float>, 4> samples;
    std::array<float*, 4> channels;
    for (size_t i = 0; i < samples.size(); ++i) {
        samples[i].resize(size_t(block));
        channels[i] = samples[i].data();
    }
    // The blocks are counted so that the last one ends exactly at 0. For 48000 frames and blocks
    // of 1024 there are 46 + 1 = 47 blocks, starting at -48128.
    for (Long position = -(frames / block + 1) * block; position < 0; position += block) {
        std::ranges::fill(samples[0], 0.0F);
        std::ranges::fill(samples[1], 0.0F);
        MDPlugInputBusList inputs {.numBuses = 1, .buses = {}};
        MDPlugOutputBusList outputs {.numBuses = 1, .buses = {}};
        inputs.buses[0] = {plug.inputBusFormat[0], channels.data()};
        outputs.buses[0] = {plug.outputBusFormat[0], channels.data() + 2};
        plug.Process(&inputs, &outputs, position, block, 0, nullptr, eProcessLevel(0));
    }
}

}  // namespace

// ---- Streams -------------------------------------------------------------------------------------------------------

void MDResetControllers(MDPlug& plug, uint32_t channels)
{
    const auto asked = [](ESelector selector) { return CMDConfiguration::GetIntPreference(selector, 0) != 0; };
    for (int channel = 0; channel < midi::channelCount; ++channel) {
        // Only channels whose bit is set are reset, so a plug-in isn't sent messages for channels
        // that had no part in the playing.
        if (!(channels & 1U << channel))
            continue;
        send(plug, midi::ControlChange, channel, midi::AllNotesOff, 0);
        if (asked(kPrefResetModulation))
            send(plug, midi::ControlChange, channel, midi::Modulation, 0);
        if (asked(kPrefResetSustain))
            send(plug, midi::ControlChange, channel, midi::Sustain, 0);
        // Expression goes to 127, its maximum, or to 90 for plug-ins that report
        // kInfoSoftExpression.
        if (CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
            send(plug, midi::ControlChange, channel, midi::Expression, plug.PlugInfo(kInfoSoftExpression) ? 90 : 127);
        if (asked(kPrefResetPitchBend))
            send(plug, midi::PitchBend, channel, 0, midi::middleValue);
    }
}

Long MDStreamResetInstrument(MDStream& stream)
{
    uint32_t channels = 0;
    for (auto* queue : { stream.timedEvents.get(), stream.liveEvents.get() }) {
        // Notes still queued are discarded but their ends are kept. The channels involved are
        // collected from both queues.
        if (queue)
            channels |= queue->keepOnlyNoteEnds();
    }

    Long result = 0;
    for (const auto& plug : stream.chain) {
        // A plug-in that has run since it was primed has old state, so its mark is removed and the
        // reset below takes place. One that is still primed and got no notes is skipped.
        if (plug->hasProcessed) {
            plug->isPrimed = 0;
            for (const auto& output : plug->extraOutputs)
                output->silence();
        }
        // Only the first plug-in in the chain gets the note ends and controllers. Clearing the
        // mask keeps them from the effects behind it.
        if (channels) {
            plug->isPrimed = 0;
            endNotes(*plug, *stream.timedEvents);
            endNotes(*plug, *stream.liveEvents);
            MDResetControllers(*plug, channels);
            channels = 0;
        }
        if (!plug->isPrimed)
            result |= plug->reset();
    }
    if (stream.engine->parts().nodeMaster)
        CMDNodeInterface::ResetStream(stream.engine->parts().nodeMaster, &stream);
    return result;
}

void MDStreamPrime(MDStream& stream, bool primePlugIns)
{
    static const bool trace = settings::value("MDStream_TracePrime").toBool();
    if (trace)
        logMessage("MDStream::Prime(fPrimPlug = %d): name=%s", primePlugIns, stream.shortName.c_str());

    if (stream.memory && stream.kind != kAuxStream)
        stream.memory->reset();
    for (auto& send : stream.sends) {
        send.volume.startAnew();
        if (send.delayLine)
            send.delayLine->clear();
    }
    // A stream that is awake stays awake. Others start asleep, provided the feature is enabled.
    if (stream.activity.load().state != kAwake && CMDConfiguration::IsFeatureEnabled(kFeatureStreamSleep))
        stream.activity = Activity { kAsleep, -1 };
    stream.playing = {};
    stream.isWaiting = false;
    stream.engine->parts().state.countChange();
    // This must follow the assignment of an empty `playing`, which would otherwise wipe out the
    // countdown.
    stream.playing.silenceCountdown = stream.engine->parts().sizes.silenceBlocks;

    if (primePlugIns) {
        MDStreamResetInstrument(stream);
        if (stream.alignmentDelay)
            stream.alignmentDelay->clear();
    }
}

// ---- The engine ----------------------------------------------------------------------------------------------------

Long MD::Prime()
{
    // Playback that is still primed is ended first, so each Prime begins from the same state. The
    // audio tracks are then primed without their plug-ins.
    UnPrime();
    for (const auto& track : m_parts.streams.ofKind(kAudioStream))
        MDStreamPrime(*track, false);
    if (std::exchange(m_reopenStreams, false))
        XStreamReInitialize(CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32));
    m_primedState = 1;
    CompileRouting(Compile::Now);
    m_parts.filePlayer->start(m_location);
    return 0;
}

Long MD::UnPrime()
{
    // The state is cleared after stopping, so a second call does nothing, and recordings are ended
    // only once.
    if (m_primedState != 0) {
        Stop(0);
        m_primedState = 0;
        endTrackRecordings();
    }
    return 0;
}

void MD::PrepareForStart(Long touchMemory)
{
    m_tails.stop();
    auto& state = m_parts.state;
    CMDNodeInterface::PrepareForStart(m_parts.nodeMaster);
    // Monitoring must be off and the worker threads finished before the streams are prepared. The
    // value -1 is not 0, so CheckMonitoring will switch it on again. Errors are cleared after the
    // pause, so those from the interrupted monitoring don't count against playback.
    if (m_inputMonitoring > 0) {
        SetInputMonitoring(0);
        m_threads.SyncMPThreads();
        m_inputMonitoring = -1;
        ThreadDelay(5);
        m_parts.errors.clear();
    }
    state.synchronous = 1;
    ResetReWireMIDIQueues();
    // The choice has to be made before the routing is compiled below, since it decides which
    // streams keep running.
    chooseKeptStreams();
    if (touchMemory) {
        m_parts.streams.forEach([](MDStream& stream) {
            stream.processingTime = uint64_t(0);
            for (const auto& plug : stream.chain)
                plug->TouchMemory();
        });
    }
    m_parts.preferences.compensateAll = CMDConfiguration::GetIntPreference(kPrefCompensateAll, 0);
    // The first call requests a new plan and the second one makes it at once, so that disposal and
    // priming below work with the current plan.
    CompileRouting(Compile::Later);
    CompileRouting(Compile::Now);
    endDisposedPlugs();

    m_parts.streams.forEach([this](MDStream& stream) {
        // Frozen streams and audio tracks aren't primed here. Scheduled changes are finished in
        // each stream, though, so that none from the previous run takes effect later.
        if (stream.kind != kAudioStream && stream.freezeState == kLive)
            MDStreamPrime(stream, true);
        finishChanges(stream, m_parts.cells);
    });
    state.synchronous = 2;
    // Without a preceding Prime, the preparation ends here. Otherwise the file player is restarted
    // only if the location has moved since, and the levels are filled last, when the instruments
    // are ready.
    if (m_primedState > 0) {
        m_bouncePeak = 0;
        if (m_location != m_parts.filePlayer->location())
            m_parts.filePlayer->start(m_location);
        CMDPelionInterface::PrimeVirtualInstrument();
        PrimeProcess(0);
        beginTrackRecordings();
    }
}

// Determines which streams are processed continuously while the transport is running.
void MD::chooseKeptStreams()
{
    const bool reduced = CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine);
    const auto chosen = m_realTimeInstrument.lock();
    for (const auto& instrument : m_parts.streams.ofKind(kInstStream)) {
        const bool keep = reduced ? instrument->timedEvents != nullptr : instrument == chosen;
        if (keep)
            instrument->kept = 1;
        else if (instrument->kept > 0 || !alwaysRuns(*instrument))
            instrument->kept = 0;
    }
    for (const auto& aux : m_parts.streams.ofKind(kAuxStream))
        aux->kept = 0;
}

void MD::EndPrepareForStart()
{
    auto& state = m_parts.state;
    state.synchronous = 0;
    // The rate ratio is rounded up: 96000 to 44100 gives 3, equal rates give 1. Both lower bounds
    // guard against rates of 0.
    const Long ratio = std::max((state.sampleRate + state.deviceRate - 1) / std::max(state.deviceRate.get(), 1), 1);
    // With level 0 at 8192, a ratio of 1, a block of 512 and a latency of 300, the look-ahead is
    // 8404.
    state.lookAhead = Long(state.levelPos[0]) + ratio * m_parts.sizes.levelBlock[0] - state.outputLatency;
}

Long MD::PrepareForMonitoring()
{
    m_tails.stop();
    ThreadDelay(5);
    if (m_parts.plan.get().timeStretchBus || findTimeStretch(GetStream(kOutputStream, 0)))
        CompileRouting(Compile::Later);  // some changes are only possible while playback is stopped
    CompileRouting(Compile::Now);
    // Negative means monitoring without the transport. MidiEvent uses the sign to let timed events
    // wake an instrument.
    m_parts.state.runState = -1;
    for (const auto& planned : m_parts.plan.get().streams) {
        if (planned.active && planned.freezeState == kLive)
            MDStreamPrime(*planned.stream, true);
    }
    return PrimeProcess(m_parts.sizes.firstPosition);
}

Long MD::PrimeProcess(Position start)
{
    // The worker threads must be finished, because the positions and processors they use are reset
    // below.
    m_threads.SyncMPThreads();
    ++m_numStarts;
    auto& state = m_parts.state;
    state.midiResetCountdown = 0;  // the instruments have just been reset, and get the held notes again
    m_processor.reset(start);
    m_callback.reset(start);
    state.scrubPos = start;

    // The pre-roll is needed only when playback runs at another speed than the sample rate, and it
    // must come before the levels are filled, since that already processes the output streams.
    if (state.currentRate != state.sampleRate) {
        for (const auto& output : m_parts.streams.ofKind(kOutputStream)) {
            if (MDPlug* plug = findTimeStretch(output.get()))
                preRoll(*plug, m_parts.sizes.levelBlock[0], state.sampleRate);
        }
    }

    PlanReader reader(m_parts.plan);
    for (Long level = 0; level < kNumLevels; ++level) {
        auto& position = state.levelPos[size_t(level)];
        const Position end = start + leadOf(level, m_parts.sizes, state);
        // The blocks ahead are processed on this thread. Process has to advance the level's
        // position, or the loop would not end. If the lead is 0, nothing is processed.
        while (position < end)
            m_processor.Process(eProcessLevel(level), reader);
        // Blocks may overshoot `end`, so the position actually reached counts as scheduled, while
        // the trigger stays at the start.
        state.levelScheduled[size_t(level)] = position.load();
        state.levelTrigger[size_t(level)] = start;
    }
    return 0;
}

Long MD::CheckMonitoring()
{
    // With monitoring off, nothing changes and 0 is returned. Any other value, including the -1
    // left by PrepareForStart, becomes 1.
    if (m_inputMonitoring == 0)
        return 0;
    m_parts.state.runState = -1;
    m_inputMonitoring = 1;
    resetControllersSoon();
    const auto& live = m_parts.plan.get().levels[size_t(m_parts.sizes.liveLevel())];
    if (!live.empty() && live.front()->kind == kOutputStream)
        CompileRouting(Compile::Later);
    return 1;
}
