// Values that the host gets and sets by selector.
#include <algorithm>

#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/PlugIns/PlugInFactory.h"
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"
#include "platform/base/Settings.h"

namespace {

bool isReduced() { return CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine); }

// Answers the selectors that DrvGetInfo() has no case for: two have a fixed number, those in
// kDrvAlwaysTrue give 1, and an unknown selector gives 0.
Long fixedDriverInfo(short selector)
{
    if (selector == kDrvAlways15)
        return 15;
    if (selector == kDrvAlways12)
        return 12;
    return std::ranges::count(kDrvAlwaysTrue, selector) > 0;
}

}  // namespace

// ---- The engine ----------------------------------------------------------------------------------------------------

Long MD::DrvGetInfo(short selector)
{
    const auto& sizes = m_parts.sizes;
    const auto& state = m_parts.state;
    switch (selector) {
    case kDrvNumTracks: return sizes.numTracks;
    case kDrvNumInputs: return sizes.numInputs;
    case kDrvNumOutputs: return sizes.numOutputs;
    case kDrvNumBuses: return sizes.numBuses;
    case kDrvNumAuxes: return sizes.numAuxes;
    case kDrvNumSends: return sizes.numSends;
    case kDrvMonoStreams: return state.stereoStreams == 0;
    case kDrvNumPlugIns: return kNumOwnPlugIns + m_numDSPPlugIns + m_numHostPlugIns;
    case kDrvFlag: return 1;
    case kDrvStereoStreams: return state.stereoStreams;
    // ReWire channels count as instruments because they share their index range: the engine's own
    // come first, then channel n at index numInstruments + n.
    case kDrvNumInstruments: return sizes.numInstruments + sizes.numReWireChannels;
    case kDrvLookAhead: return state.lookAhead;
    case kDrvDeviceRate: return state.deviceRate;
    case kDrvOfflineBounce: return state.offlineBounce;
    case kDrvWatchRecordLevel: return m_watchRecordLevel;
    // Nonzero only while watching is switched on and at least one taken output had a last level
    // above kSilence.
    case kDrvRecordLevel: {
        bool isLoud = false;
        m_parts.takenOutputs.forEach(
            [&](const Recording& recording) { isLoud = isLoud || recording.lastLevel() > kSilence; });
        return m_watchRecordLevel && isLoud;
    }
    case kDrvPlugInDelay: return m_parts.plan.get().totalDelay;
    case kDrvNumNodes: return CMDNodeInterface::GetNumConnections(m_parts.nodeMaster);
    case kDrvSurroundFormat: return state.surroundFormat;
    // Wrapped to fit a Long. queueLevels() goes the other way with unwrapped(), relative to the
    // same levelPos[0].
    case kDrvPosition: return wrapped(state.levelPos[0]);
    case kDrvNumStarts: return m_numStarts;
    default: return fixedDriverInfo(selector);
    }
}

Long MD::DrvSetInfo(short selector, Long value)
{
    auto& state = m_parts.state;
    switch (selector) {
    case kDrvStereoStreams: state.stereoStreams = value; return 0;
    case kDrvWatchRecordLevel: m_watchRecordLevel = value != 0; return 0;
    case kDrvSurroundFormat:
        // A format outside this range leaves the previous one in place. freeze() relies on the
        // stored format when it adds channels for surround.
        if (value < kBusQuad || value > kBus7_1Front)
            return kParamErr;
        state.surroundFormat = value;
        return 0;
    // The value is ignored. At a sample rate of 48000 the limit lies 12000 frames past the live
    // level's position.
    case kDrvInterruptLoops:
        // Longer than the way through the device and back.
        state.loopsOpenUntil = state.levelPos[size_t(m_parts.sizes.liveLevel())] + state.sampleRate / 4;
        return 0;
    case kDrvResetControllers: resetControllersSoon(); return kParamErr;
    default: return kParamErr;
    }
}

// Schedules a controller reset for all playing instruments, after the sound in their buffers has been played.
void MD::resetControllersSoon()
{
    // The extra block makes up for the remainder of the division: a look-ahead of 1000 frames with
    // blocks of 256 gives 3 + 1 = 4 blocks. A block length of 0 would divide by zero, so the
    // countdown then stays as it is.
    if (const Long block = m_parts.sizes.levelBlock[size_t(m_parts.sizes.liveLevel())])
        m_parts.state.midiResetCountdown = m_parts.state.lookAhead / block + 1;
    m_parts.state.countChange();
}

// ---- Streams: asking -----------------------------------------------------------------------------------------------

Long MD::StreamGetInfo(short kind, short index, short selector)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream)
        return 0;
    switch (selector) {
    case kStreamIsReWireDevice: return instrumentId(*stream) >> 16 == 2;
    case kStreamInstrumentId: return instrumentId(*stream);
    // The upper half 1 marks a ReWire channel. An odd index is enough to report a pair; an even
    // one also needs more than one ReWire channel.
    case kStreamIsReWirePair:
        return instrumentId(*stream) >> 16 == 1 && (index % 2 == 1 || m_parts.sizes.numReWireChannels > 1);
    // The delay counts only while the node really processes the stream: switched on, not bouncing
    // offline and not frozen. Otherwise it is 0.
    case kStreamNodeDelay:
        return nodePlugIndex(*stream) >= 0 && nodeStatus(*stream) == kNodeOn && !m_parts.state.offlineBounce
                && stream->freezeState == kLive
            ? CMDNodeInterface::GetProcessDelay(m_parts.nodeMaster)
            : 0;
    case kStreamHasNodePlugIns: return nodePlugIndex(*stream) >= 0;
    case kStreamHostValue: return stream->hostValue;
    case kStreamFreeze: return stream->freezeState;
    case kStreamMonitor: return kind == kAudioStream ? stream->monitor : 0;
    case kStreamNodeStatus:
        // Gives 1 for on, 2 for waiting and 0 for the rest. A frozen stream reads as 0 even if its
        // node button is on.
        if (nodePlugIndex(*stream) < 0 || stream->freezeState != kLive)
            return 0;
        return nodeStatus(*stream) == kNodeOn ? 1 : nodeStatus(*stream) == kNodeWaiting ? 2 : 0;
    case kStreamTimeOffset: return stream->timeOffset;
    case kStreamLive: return stream->isLive;
    // True from the moment the stream starts to fall asleep, not just when its tail has ended.
    case kStreamSleep: return stream->activity.load().state != kAwake;
    case kStreamLowLatencyOffset: return stream->lowLatencyOffset;
    case kStreamElasticMode: return stream->elasticMode;
    case kStreamRunningPosition: return stream->recording ? stream->recording->framesWritten() : 0;
    case kStreamIsLimited: {
        const auto& state = m_parts.state;
        return state.levelPos[size_t(m_parts.sizes.liveLevel())] < stream->playing.limitedUntil;
    }
    default: return 0;
    }
}

// Only channels of ReWire devices have names here. If the name is too long, its first word is removed.
Long MD::GetObjectName(short kind, short index, short size, char* name)
{
    // Instruments of the engine get a negative number here and other kinds get -1, so both end up
    // with the name from CDriver.
    const Long channel = kind == kInstStream ? index - m_parts.sizes.numInstruments : -1;
    std::string text = channel >= 0 && channel < m_parts.sizes.numReWireChannels ? GetReWireChannelName(channel) : "";
    // Removes everything up to the first letter after the first run of letters: "Synth 01 Left"
    // becomes "Left". A single word such as "Synthesizer" has no later letter, so nothing remains
    // and CDriver supplies the name.
    if (std::ssize(text) > size) {
        const auto isLetter = [](unsigned char character) { return std::isalpha(character) != 0; };
        text.erase(text.begin(), std::find_if(std::ranges::find_if_not(text, isLetter), text.end(), isLetter));
    }
    return text.empty() ? CDriver::GetObjectName(kind, index, size, name) : copyText("RW:" + text, size, name);
}

// Returns an instrument's number with its type in the upper half: 2 for instruments of the engine, 1 for ReWire
// channels.
Long MD::instrumentId(const MDStream& stream) const
{
    if (stream.kind != kInstStream)
        return 0;
    // With 8 instruments, index 5 gives 0x20005. Index 10 is channel 2; if it belongs to device 3,
    // the result is 0x13002. The device number takes bits 12 to 15, so just its lowest four bits
    // are kept.
    const Long channel = stream.index - m_parts.sizes.numInstruments;
    return channel < 0 ? 0x20000 | stream.index
                       : 0x10000 | (GetReWireDeviceOfChannel(channel) << 12 & 0xF000) | channel;
}

// Negative if the stream has no node plug-in; callers test for that before they rely on the node's
// status or delay.
Long MD::nodePlugIndex(MDStream& stream) const
{
    return CMDNodeInterface::GetFirstNodePluginIndex(m_parts.nodeMaster, &stream);
}

Long MD::nodeStatus(MDStream& stream) const { return CMDNodeInterface::GetButtonStatus(m_parts.nodeMaster, &stream); }

// ---- Streams: setting ----------------------------------------------------------------------------------------------

Long MD::StreamSetInfo(short kind, short index, short selector, Long value)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream)
        return -1;
    // The change is counted and isWaiting cleared even if setInfo() refuses the selector or the
    // value.
    const Long result = setInfo(*stream, selector, value);
    stream->isWaiting = false;
    m_parts.state.countChange();
    return result;
}

Long MD::setInfo(MDStream& stream, short selector, Long value)
{
    switch (selector) {
    case kStreamHostValue: stream.hostValue = value; return 0;
    case kStreamFreeze: return freeze(stream, FreezeState(value));
    case kStreamMonitor:
        if (stream.kind != kAudioStream)
            return -1;
        // Compares on and off only. Going from 1 to 2 therefore keeps the stored 1 and saves a new
        // compilation of the routing.
        if ((value != 0) != (stream.monitor != 0)) {
            stream.monitor = value;
            CompileRouting(Compile::Later);
        }
        return 0;
    case kStreamNodeStatus: return setNodeStatus(stream, value != 0);
    case kStreamTimeOffset:
        if (stream.kind == kAudioStream || stream.kind == kInstStream) {
            stream.timeOffset = value;
            if (stream.linked)
                stream.linked->timeOffset = value;
        }
        return 0;
    case kStreamLive:
        // Marks the stream as kept unless it already is. A value of 0 does not take the mark away;
        // in the reduced engine wake() does that after a full sleep.
        if (stream.kind == kInstStream && value != 0 && stream.kept <= 0) {
            stream.kept = 1;
            CompileRouting(Compile::Later);
        }
        if (isReduced())
            stream.silenceMode = value != 0;
        return 0;
    case kStreamReset: resetStream(stream, true); return 0;
    case kStreamSleep:
        if (!CMDConfiguration::IsFeatureEnabled(kFeatureStreamSleep))
            return 0;
        if (stream.kind != kAuxStream && stream.kind != kInstStream)
            return -1;
        // The reduced engine reads the value as a tail in milliseconds, where 0 means no tail, so
        // it needs -1 as the signal to wake. The full engine uses a tail of fixed length, which
        // leaves 0 free for that.
        if (value == (isReduced() ? -1 : 0))
            wake(stream);
        else
            putToSleep(stream, value);
        return 0;
    case kStreamTakesTuning: stream.takesTuning = value; return 0;
    case kStreamElasticMode:
        if (stream.kind != kAudioStream)
            return -1;
        // A new mode gets a new player. The stored mode is the one that the player reports, which
        // need not be the requested value.
        if (value != stream.elasticMode) {
            stream.elastic = std::make_shared<ElasticPlayer>(ElasticMode(value));
            stream.elasticMode = stream.elastic->mode();
            CompileRouting(Compile::Later);
        }
        return 0;
    default: return -1;
    }
}

// Enters, changes or leaves a frozen state. The mode from before is kept in savedChannelMode while
// frozen, and SetStreamMode() writes there too, so that a later thaw brings back the latest
// setting.
Long MD::freeze(MDStream& stream, FreezeState state)
{
    if (state != kLive) {
        // Only the step from live to frozen saves the mode. Saving it again between two frozen
        // states would overwrite it with the mode used for freezing.
        if (stream.freezeState == kLive) {
            // Memory comes first because it can fail: the function then returns with the stream
            // still live and its modes unchanged.
            if (!stream.memory) {
                auto memory = std::make_shared<ChannelMemory>(2, m_parts.sizes.memBlockLen);
                if (!memory->addChannels(GetChannelIDBitMask(kBusStereo)))
                    return kMemFullErr;
                stream.memory = memory;
            }
            stream.savedChannelMode = stream.channelMode;
            stream.channelMode = m_parts.state.stereoStreams ? kModeStereo : kModeMono;
        }
        stream.freezeState = state;
        // The last plug-in's first output bus decides whether the frozen sound is surround.
        // Without plug-ins, the mode from before freezing does.
        const bool surround = stream.chain.empty() ? stream.savedChannelMode == kModeSurround
                                                   : stream.chain.back()->outputBusFormat[0] > kBusStereo;
        if (surround)
            stream.channelMode = kModeSurround;
        if (surround && CMDConfiguration::IsFeatureEnabled(kFeatureSurround))
            stream.memory->addChannels(GetChannelIDBitMask(TAudioBusFormat(m_parts.state.surroundFormat.get())));
    } else if (stream.freezeState != kLive) {
        stream.freezeState = kLive;
        stream.channelMode = stream.savedChannelMode;
    }

    // A live stream has no bypassed plug-ins. kFrozenInstrument bypasses just the generators, so
    // effects keep working on the frozen sound; other frozen states bypass the whole chain.
    for (const auto& plug : stream.chain) {
        if (state == kLive || (state == kFrozenInstrument && !plug->isGenerator))
            plug->DelFreezeBypass();
        else
            plug->SetFreezeBypass();
    }
    CompileRouting(Compile::Later);
    return 0;
}

Long MD::setNodeStatus(MDStream& stream, bool on)
{
    if (stream.nodeStreamNumber == 0 || !m_parts.nodeMaster)
        return -1;
    const Long status = nodeStatus(stream);
    // Nothing to do if the node is already there. A waiting node counts as on, so switching it on
    // again does not repeat the request.
    if (on ? status != kNodeOff : status <= kNodeOff)
        return 0;
    CMDNodeInterface::PerformanceChanged(m_parts.nodeMaster, 1, &stream, on ? 0x20 : 0x40);
    primeInstrumentAndTwin(stream);
    CompileRouting(Compile::Later);
    return 0;
}

// ---- Sleep ---------------------------------------------------------------------------------------------------------

void MD::putToSleep(MDStream& stream, Long milliseconds)
{
    // A second request does not restart a tail that is already running down.
    if (stream.activity.load().state != kAwake)
        return;
    // A stream that is not playing has no tail to wait for and goes straight to sleep. The tail of
    // -1 tells wake() to reset it first.
    const bool plays = m_parts.state.runState >= 0 || stream.isLive || stream.kept;
    if (!plays) {
        stream.activity = Activity {kAsleep, -1};
        // Auxes connected by takeExtraOutput() use the same memory, so sound left there would stay
        // within their reach.
        if (isReduced() && stream.kind == kInstStream && !stream.chain.empty()) {
            for (const auto& output : stream.chain.front()->extraOutputs)
                output->silence();
        }
        return;
    }
    const int64_t rate = m_parts.state.sampleRate;
    // In the reduced engine, 500 ms at 48000 gives 24000 frames, and a negative time counts as 0.
    // The full engine ignores the time and takes three seconds, 144000 frames. The 64-bit rate
    // keeps the product from overflowing before it is capped.
    const int64_t tail = isReduced() ? std::max(milliseconds, 0) * rate / 1000 : 3 * rate;
    stream.activity = Activity {kFallingAsleep, Long(std::min<int64_t>(tail, INT32_MAX))};
}

void MD::wake(MDStream& stream)
{
    const Activity activity = stream.activity;
    if (activity.state == kAwake)
        return;
    // A stream with some tail left goes on without a reset, so its sound is not cut off.
    if (activity.tail < 0) {
        const bool touch = settings::value("MD_TouchMemoryOnPatchChange").toBool();
        resetStream(stream, touch);
        if (stream.kind == kInstStream) {
            // After quick patch changes, only real player input counts, not leftovers of the previous patch.
            const Position now = m_parts.state.outputPos;
            const Long rate = m_parts.state.sampleRate;
            // At 48000, a wake 20000 frames after the previous one sets tailStart to 48000; after
            // more than one second it is 0. The time of the last wake is shared by all
            // instruments.
            stream.tailStart = now - m_lastInstrumentWake <= rate ? rate : 0;
            m_lastInstrumentWake = now;
        }
        if (isReduced())
            stream.kept = 0;
    }
    stream.activity = Activity {kAwake, -1};
    CompileRouting(Compile::Later);
}

// Ends all notes and clears all sound. No thread may be processing the stream.
void MD::resetStream(MDStream& stream, bool touchMemory)
{
    // The order matters: hold the stream, wait until the players are done, change it, release it.
    // Waiting before the hold would let a player start on the stream in between.
    stream.isHeld = true;
    m_parts.plan.waitForPlayers();
    MDStreamResetInstrument(stream);
    stream.playing.loudness = 0;
    stream.playing.tailGain = 1;
    stream.playing.holdCountdown = 0;
    for (const auto& plug : stream.chain) {
        if (touchMemory)
            plug->TouchMemory();
    }
    stream.isHeld = false;
}
