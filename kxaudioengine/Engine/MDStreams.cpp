// Tracks, and settings of streams.
#include <algorithm>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/Streams/MDCDriverTrack.h"

namespace {

// Returns the index of the extra output channel that a descriptor specifies, counted across all output buses.
Long extraOutputChannel(MDPlug& plug, const StreamInputDescriptor& input)
{
    // Adds the channels of all buses before the requested one. Index 1 on bus 2, after two stereo
    // buses, is channel 1 + 2 + 2 = 5. The sum has 64 bits, so a large index is capped instead of
    // overflowing.
    int64_t channel = input.index;
    // The smallest of the three keeps the loop inside outputBusFormat, even if the host names a
    // bus that the plug-in does not have.
    const Long buses
        = std::min({ plug.GetNumBuses(plug.ioConfiguration, 0), input.bus, Long(plug.outputBusFormat.size()) });
    for (Long bus = 0; bus < buses; ++bus)
        channel += channelCount(plug.outputBusFormat[size_t(bus)]);
    return Long(std::min<int64_t>(channel, INT32_MAX));
}

}  // namespace

// ---- Inputs and outputs --------------------------------------------------------------------------------------------

Long MD::SetStreamInput(short kind, short index, const StreamInputDescriptor* input)
{
    // Passing null disconnects the input. A source that cannot be found or is not allowed has the
    // same effect and still returns 0.
    MDStream* stream = GetStream(kind, index);
    if (!stream)
        return -1;

    MDStream* source = input ? GetStream(input->kind, input->index) : nullptr;
    // The surround input has a special number of its own and is not looked up among the ordinary
    // inputs.
    if (input && !source && input->kind == kInputStream && input->index == CMDPelionInterface::GetInputSurroundConst())
        source = m_parts.surroundInput.get();
    // Only an aux can take an instrument as its input, and only one without timedEvents.
    if (source && source->kind == kInstStream && (source->timedEvents || kind != kAuxStream))
        source = nullptr;
    stream->input = source;

    // An aux has no sound memory of its own here: it uses that of its source. The old plug-in
    // connection is dropped first, and a plug-in named by the host then takes precedence over the
    // source stream.
    if (kind == kAuxStream) {
        stream->sourcePlug.reset();
        stream->memory = source ? source->memory : nullptr;
        if (input && input->plugIn)
            takeExtraOutput(*stream, *input);
    }
    CompileRouting(Compile::Later);
    return 0;
}

// Connects an aux to an extra output channel of an instrument.
void MD::takeExtraOutput(MDStream& aux, const StreamInputDescriptor& input)
{
    // Cleared before the search, so an unknown plug-in or output leaves the aux unconnected
    // instead of with its previous source.
    aux.input = nullptr;
    aux.memory = nullptr;
    const auto plug = findPlug(input.plugIn);
    if (!plug)
        return;
    // The first two channels are the main output and have no entry in extraOutputs, so channel 5
    // is entry 3. Channels 0 and 1 become negative and are refused.
    const Long output = extraOutputChannel(*plug, input) - 2;
    if (output < 0 || size_t(output) >= plug->extraOutputs.size())
        return;
    aux.memory = plug->extraOutputs[size_t(output)];
    aux.sourcePlug = plug;
    aux.sourceOutput = output;
}

// Outputs and buses share one range of numbers: with 8 outputs, 0 to 7 are outputs and 10 is bus
// 2. The first number alone decides which kind both destinations are.
Long MD::SetStreamOutput(short kind, short index, short output, short second)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream)
        return 0;
    const Long numOutputs = m_parts.sizes.numOutputs;
    const Long surround = CMDPelionInterface::GetOutputSurroundConst();
    // Surround needs both numbers to be the special constant. The sound then goes to the first
    // master, or to the first bus if there are no outputs.
    if (CMDConfiguration::IsFeatureEnabled(kFeatureSurround) && output == surround && second == surround) {
        MDStream* all = numOutputs > 0 ? GetStream(kMasterStream, 0) : GetStream(kBusStream, 0);
        setDestinations(stream->mainOutput(), all, all);
    } else if (output < numOutputs) {
        setDestinations(stream->mainOutput(), GetStream(kOutputStream, output), GetStream(kOutputStream, second));
    } else {
        setDestinations(stream->mainOutput(), GetStream(kBusStream, output - numOutputs),
            GetStream(kBusStream, second - numOutputs));
    }
    stream->mainOutput().postPan = true;
    return 0;
}

Long MD::SetStreamSendOutput(short kind, short index, short send, short output, short second, short mode)
{
    MDSend* path = findSend(kind, index, send);
    if (!path)
        return 0;
    const bool stereo = m_parts.state.stereoStreams != 0;
    const Long numOutputs = m_parts.sizes.numOutputs;
    // With stereo streams a send can reach buses only, and its number is the bus index itself.
    // Mono streams use the shared range of SetStreamOutput(). With 8 outputs, 10 means bus 10 in
    // stereo but bus 2 in mono.
    if (!stereo && output < numOutputs) {
        setDestinations(*path, GetStream(kOutputStream, output), GetStream(kOutputStream, second));
    } else {
        const Long first = stereo ? 0 : numOutputs;
        setDestinations(*path, GetStream(kBusStream, output - first), GetStream(kBusStream, second - first));
    }
    // Bit 0 of the mode asks for the signal after panning, and bit 1 for keeping the destination.
    // Both are ignored without a destination.
    path->postPan = path->destination && (mode & 1);
    path->keepsDestination
        = path->destination && (mode & 2) && CMDConfiguration::IsFeatureEnabled(kFeatureLowLatencyMode);
    // Only the gains are cleared. The levels last set by SetStreamSendVolume() stay stored.
    path->volume.gainLeft = 0;
    path->volume.gainRight = 0;
    return 0;
}

void MD::setDestinations(MDSend& path, MDStream* first, MDStream* second)
{
    path.destination = first;
    // A missing second destination falls back to the first, and without a first one both are null.
    // A path therefore never has only a second destination.
    path.secondDestination = first && second ? second : first;
    CompileRouting(Compile::Later);
}

MDSend* MD::findSend(Long kind, Long index, Long send) const
{
    MDStream* stream = GetStream(kind, index);
    // The host's send 0 is entry 1, because entry 0 is not a send. With three entries, sends 0 and
    // 1 exist and 2 gives null. The test for negative numbers must precede the unsigned
    // conversion.
    return stream && send >= 0 && size_t(send) + 1 < stream->sends.size() ? &stream->sends[size_t(send) + 1] : nullptr;
}

Long MD::SetLinkedStream(short kind, short index, short partner)
{
    const bool holdsBothChannels = kind == kAudioStream || kind == kAuxStream || kind == kBusStream;
    // With stereo streams, these kinds carry left and right in one stream and need no partner, so
    // an existing link is removed. A partner that does not exist removes it too.
    MDStream* linked
        = m_parts.state.stereoStreams && holdsBothChannels ? nullptr : GetStream(kind, partner);
    MDStream* stream = GetStream(kind, index);
    if (stream && stream->linked != linked) {
        stream->linked = linked;
        CompileRouting(Compile::Later);
    }
    return 0;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

// Schedules new levels for a position on the timeline. Returns false if they must take effect immediately.
bool MD::queueLevels(MDVolume& volume, Long position)
{
    // The cells come from a limited supply. If none is left, callers set the levels immediately
    // rather than lose them.
    EventCell* cell = m_parts.cells.take();
    if (!cell)
        return false;
    // Rounded down to a multiple of four frames: 1003 becomes 1000. The levels are read from the
    // volume itself, so callers must store them there first.
    cell->time = unwrapped(position, m_parts.state.levelPos[0]) & ~3;
    cell->first = volume.levelLeft;
    cell->second = volume.levelRight;
    volume.changes.push(cell);
    m_parts.state.countChange();
    return true;
}

// True if the host is writing ahead for a different engine.
bool MD::isForOtherEngine(Long position) const
{
    return position < CMDPelionInterface::AutomationSamplePosition()
        && CMDPelionInterface::GetVirtualInstrumentPrimeDevice() != m_parts.deviceNumber;
}

void MD::MDStreamSetVolume(MDStream& stream, Long left, Long right)
{
    auto& volume = stream.mainOutput().volume;
    volume.levelLeft = fullLevel(left);
    volume.levelRight = fullLevel(right);

    // A negative position means that the host gave no time. If earlier changes are still queued,
    // the new levels are queued as well; set directly, they could be replaced by an older change
    // that comes due later.
    Long position = CMDPelionInterface::AutomationSamplePosition();
    if (position < 0 && !volume.changes.isEmpty())
        position = CMDPelionInterface::GetProcessLookAHead();
    else if (position >= 0 && isForOtherEngine(position))
        return;
    // Outputs and masters do not use the queue: their levels apply at once, as do those of the
    // other kinds in synchronous operation.
    const bool atOnce = position < 0 || stream.kind == kOutputStream || stream.kind == kMasterStream
        || m_parts.state.synchronous == 1;
    if (atOnce || !queueLevels(volume, position))
        volume.setLevels(volume.levelLeft, volume.levelRight);
}

Long MD::SetStreamVolume(short kind, short index, Long left, Long right)
{
    if (MDStream* stream = GetStream(kind, index))
        MDStreamSetVolume(*stream, left, right);
    return 0;
}

Long MD::SetStreamSendVolume(short kind, short index, short send, Long left, Long right)
{
    MDSend* path = findSend(kind, index, send);
    if (!path)
        return 0;
    const MDStream& stream = *GetStream(kind, index);
    const MDStream* before = GetStream(kind, index - 1);
    const bool stereo = m_parts.state.stereoStreams != 0;
    auto& volume = path->volume;
    // In a stereo pair each half feeds its own side. A stream that its predecessor links to is the
    // right half and gets no left level; a stream with a link is the left half and gets no right
    // level.
    volume.levelLeft = stereo && before && before->linked == &stream ? 0 : fullLevel(left);
    volume.levelRight = stereo && stream.linked ? 0 : fullLevel(right);

    const Long position = CMDPelionInterface::AutomationSamplePosition();
    if (position >= 0 && isForOtherEngine(position))
        return 0;
    if (position < 0 || m_parts.state.synchronous == 1 || !queueLevels(volume, position))
        volume.setLevels(volume.levelLeft, volume.levelRight);
    return 0;
}

// ---- Further settings ----------------------------------------------------------------------------------------------

Long MD::SetStreamPreGain(short kind, short index, float gain)
{
    if (MDStream* stream = GetStream(kind, index))
        stream->preGain = gain;
    return 0;
}

Long MD::SetStreamFeederVal(short kind, short index, void* value)
{
    if (MDStream* stream = GetStream(kind, index))
        stream->feederValue = value;
    return 0;
}

// Available with stereo streams only. For a frozen stream the mode goes to savedChannelMode, since
// channelMode then describes the frozen sound; freeze() puts it into effect on thawing.
Long MD::SetStreamMode(short kind, short index, TChannelMode mode)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream || !m_parts.state.stereoStreams)
        return -1;
    (stream->freezeState == kLive ? stream->channelMode : stream->savedChannelMode) = mode;
    CompileRouting(Compile::Later);
    return 0;
}

Long MD::EnableStream(short kind, short index, short on)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream)
        return kParamErr;
    stream->enabled = on != 0;
    CompileRouting(Compile::Later);
    return 0;
}

Long MD::SetRealTimeStream(short kind, short index, short value)
{
    if (kind != kAudioStream && kind != kInstStream)
        return kParamErr;
    MDStream* stream = value ? GetStream(kind, index) : nullptr;
    SetRealTimeStream(stream);
    // This particular value also marks the stream as kept and has the routing compiled before the
    // call returns.
    if (stream && value == 12345 && stream->kept <= 0) {
        stream->kept = 1;
        CompileRouting(Compile::Later);
        CompileRouting(Compile::Now);
    }
    return 0;
}

void MD::SetRealTimeStream(MDStream* stream)
{
    // Both are cleared first, so at most one is set afterwards. They are weak pointers and do not
    // keep a disposed stream alive.
    m_realTimeTrack.reset();
    m_realTimeInstrument.reset();
    if (stream && stream->kind == kAudioStream) {
        m_realTimeTrack = stream->weak_from_this();
        CompileRouting(Compile::Later);
    } else if (stream && stream->liveEvents) {
        m_realTimeInstrument = stream->weak_from_this();
    }
}

// ---- Tracks --------------------------------------------------------------------------------------------------------

CDriverTrack* MD::NewTrack(short index)
{
    // Returns null once the configured number of tracks exists. Otherwise the caller gets an
    // object that it must give back through DisposeTrack().
    if (m_parts.streams.ofKind(kAudioStream).size() >= size_t(m_parts.sizes.numTracks))
        return nullptr;
    auto stream = std::make_shared<MDStream>(this, index, kAudioStream, false);
    stream->memory = std::make_shared<ChannelMemory>(2, m_parts.sizes.memBlockLen);
    setDestinations(stream->mainOutput(), GetStream(kOutputStream, 0), GetStream(kOutputStream, 1));
    m_parts.streams.add(stream);
    return new MDCDriverTrack(stream);
}

Long MD::DisposeTrack(CDriverTrack* track)
{
    if (!track)
        return -1;
    // The cast requires a track made by NewTrack(). The local pointer keeps the stream alive after
    // it has been removed from the list, until this function ends.
    const auto stream = static_cast<MDCDriverTrack*>(track)->stream();
    // The recording ends while the stream is still complete. A failure goes to the error list, not
    // into the return value.
    m_parts.errors.write(endRecording(stream->recording));
    disposePlugs(*stream);
    m_parts.streams.remove(stream.get());
    CompileRouting(Compile::Later);
    CompileRouting(Compile::Now);
    delete track;
    return 0;
}

Long MD::TrackRecordEnable(short index, short on)
{
    MDStream* track = GetStream(kAudioStream, index);
    if (!track)
        return kParamErr;
    // Switching on needs an input, but switching off works without one, so a track whose input is
    // gone can still be disabled.
    if (on && !track->input)
        return engineError::kTrackWithoutInput;
    if (MDStream* input = track->input) {
        MDStream* target = on ? track : nullptr;
        input->recordTarget = target;
        // A stereo track on an input takes the following input as its right channel, and both must
        // point to the track.
        const bool stereo = m_parts.state.stereoStreams && track->channelMode == kModeStereo;
        MDStream* right = stereo && input->kind == kInputStream ? m_parts.streams.next(input) : nullptr;
        if (right)
            right->recordTarget = target;
        // The surround input stands for several real inputs. The preferences say which one feeds
        // each channel, and slots without an existing input are skipped.
        for (int channel = 0; input == m_parts.surroundInput.get() && channel < kNumChannelSlots; ++channel) {
            const int assigned = CMDConfiguration::GetIntPreference(kPrefSurroundInput, channel);
            if (MDStream* member = GetStream(kInputStream, assigned))
                member->recordTarget = target;
        }
    }
    track->recordEnabled = on != 0;
    CompileRouting(Compile::Later);
    return 0;
}

Long MD::DriverRecordEnable()
{
    m_parts.state.recordEnabled = 1;
    CompileRouting(Compile::Later);
    // Recordings start here only if the engine is already running.
    if (m_parts.state.runState > 0)
        beginTrackRecordings();
    return 0;
}

Long MD::DriverRecordDisable()
{
    // Cleared before the recordings end, and the routing is compiled after that.
    m_parts.state.recordEnabled = 0;
    endTrackRecordings();
    CompileRouting(Compile::Later);
    return 0;
}
