/*
 * Gathers what a stream plays in one block, before its plug-ins run, and decides whether they must
 * run at all. Tracks, auxes and instruments each have a function that fills in a signal: it points
 * into stream memory, or into the block's scratch mix where sound is summed, scaled or replaced by
 * silence for ringing effects. State that outlasts a block is in the stream's `playing` member:
 * `loudness` is read and zeroed together, and restarts `holdCountdown`, which keeps plug-ins
 * running through their tails. So a stream must be taken once a block. Activity is changed by
 * compare-and-exchange, so a change made meanwhile by another thread is not overwritten.
 */
#include "kxaudioengine/Engine/Playing/StreamInput.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/Mixing.h"
#include "kxaudioengine/Engine/Playing/PlugCall.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/Playing/Scrubbing.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"
#include "platform/base/UsableSample.h"

namespace {

// A result of CMDPelionInterface::GetFastPunchStatus.
constexpr int kPunchHearsInput = 2;
// The status is a set of bits: 6 lets monitor() add both the file and the input.
constexpr int kPunchHearsFile = 4;
// With this bit, the punch range decides whether a recording track's input is heard, see
// isPunchedOut().
constexpr int kPunchIsAutomatic = 8;

bool isOnlyMonitoring(const ProcessBlock& block) { return block.parts.state.runState < 0; }
// Streams on these levels can be skipped while the engine is only monitoring, unless they are
// kept.
bool isOnThreadLevel(const ProcessBlock& block) { return block.level < block.parts.sizes.threadLevels; }

// The location of a stream's channels at `position`.
struct Place {
    // Null if the stream has no memory; then there is no sound and no channel.
    const MDMem* memory = nullptr;
    Long offset = 0;

    Place(ChannelMemory* channels, Position position)
    {
        if (channels) {
            memory = &channels->blockAt(position);
            offset = channels->offsetOf(position);
        }
    }
    // channel() can return samples even if this is false, so check it before using them: they may
    // be old.
    bool hasSound() const { return memory && memory->isWritten(); }
    float* channel(int slot) const
    {
        float* samples = memory ? memory->channel(slot) : nullptr;
        return samples ? samples + offset : nullptr;
    }
};

// Whether the data of a track or frozen instrument at `position` have been read from disk.
bool isReadFromDisk(const ProcessBlock& block, const PlannedStream& stream, Position position)
{
    // Without a memory, or while only monitoring, there is nothing to wait for.
    if (!stream.memory || isOnlyMonitoring(block))
        return true;
    // While scrubbing, the file does not follow the block's position, so a frozen instrument
    // counts as not loaded. Tracks are handled by scrub() before they get here.
    return !isScrubbing(block.parts.state) && stream.memory->readAt(position);
}

// Returns all channels of one memory, with the first channel of another one as the right side. If both are silent, the
// format is kBusUnknown.
MDProcInfo read(const PlannedStream& stream, const Place& place, const Place& right)
{
    MDProcInfo signal { .source = &stream, .sourceTwin = &stream };
    for (int slot = 0; slot < kNumChannelSlots; ++slot)
        signal.channels[size_t(slot)] = place.channel(slot);
    // The first channel is required: without it, the right side is not looked at either.
    if (!signal.channels[0])
        return signal;
    // A block that was written has at least one channel, even if its format was left at
    // kBusUnknown.
    if (place.hasSound())
        signal.format = std::max(TAudioBusFormat(place.memory->format.get()), kBusMono);
    // The other memory's first channel replaces this memory's own second channel. One sounding
    // side is enough to make the pair stereo.
    if (right.channel(0)) {
        signal.channels[1] = right.channel(0);
        if (place.hasSound() || right.hasSound())
            signal.format = kBusStereo;
    }
    return signal;
}

// Returns the right stream of a pair if it is also the next stream of its kind.
const PlannedStream* neighbouringHalf(const PlannedStream& stream)
{
    return stream.linked && stream.linked == stream.neighbour ? stream.linked : nullptr;
}

// Returns silence that the plug-ins must still process.
void fillWithSilence(const ProcessBlock& block, MDProcInfo& signal, TAudioBusFormat format)
{
    // The signal's former channel pointers are lost here, so a caller that still needs them must
    // keep them elsewhere, as monitor() does with `file` and `input`.
    signal.channels = block.scratch.mix.channels();
    signal.format = format;
    clear(block, signal.channels, format);
}

}  // namespace

MDProcInfo ownSignal(const ProcessBlock& block, const PlannedStream& stream)
{
    const bool isInput = stream.kind == kInputStream;
    if (isInput && !block.hasInput)
        return { .source = &stream, .sourceTwin = &stream };
    // Device input has its own position. The rest is read ahead or behind by the stream's delay
    // offset.
    const Position position = isInput ? block.inputPosition : block.position + stream.delayOffset;
    MDProcInfo signal
        = read(stream, { stream.memory, position }, { stream.linked ? stream.linked->memory : nullptr, position });
    if (stream.linked)
        signal.sourceTwin = stream.linked;
    return signal;
}

bool ringsOn(const ProcessBlock& block, MDStream& stream, const MDProcInfo& signal)
{
    auto& playing = stream.playing;
    const bool isHeard = signal.format != kBusUnknown;
    // The exchange must stand first: after `||` it would be skipped when the input is heard, and
    // an old loudness would count in a later block.
    if (std::exchange(playing.loudness, 0.0F) > kSilence || isHeard)
        playing.holdCountdown = stream.holdTime;
    else
        playing.holdCountdown = std::max(playing.holdCountdown - block.frames, 0);
    // With a hold time of 1000 and blocks of 512 frames, the last loud block sets 1000, the next
    // leaves 488 and still rings, and the one after reaches 0 and ends the tail.
    return !isHeard && playing.holdCountdown > 0;
}

bool saturateLoop(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal)
{
    constexpr float fullScale = 1;
    constexpr float inaudible = 1e-6F;  // -120 dB
    bool isTooLoud = false;
    // A stream whose loop was opened is still treated while its own tail is howling.
    const bool saturates = stream.isInLoop || stream.stream->playing.isHowling;
    for (int slot = 0; saturates && slot < kNumChannelSlots; ++slot) {
        float* samples = signal.channels[size_t(slot)];
        const float peak = samples && hasSlot(signal.format, slot) ? peakOf(samples, block.frames) : 0;
        // Clearing what is below the threshold lets a loop reach true zero, instead of circulating
        // and growing again from residual noise.
        if (peak > 0 && peak < inaudible)
            std::fill_n(samples, block.frames, 0.0F);
        if (peak <= fullScale)
            continue;
        saturate(samples, block.frames, fullScale);
        isTooLoud = true;
    }
    // Marks a tenth of a second from this block, 4800 frames at 48 kHz. A stream that merely howls
    // on after its loop was opened does not set it.
    if (isTooLoud && stream.isInLoop)
        stream.stream->playing.limitedUntil = block.position + block.parts.state.sampleRate / 10;
    return isTooLoud;
}

void removeOffsetOfLoop(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal)
{
    constexpr float lowestFrequency = 100;
    constexpr float inaudible = 1e-6F;
    auto& playing = stream.stream->playing;
    // Offsets of earlier sound must not be subtracted from what comes after a rest or silence, so
    // start from zero.
    if (playing.isResting || signal.format == kBusUnknown) {
        playing.loopOffsets = {};
        playing.hasHowled = false;
        return;
    }
    // Once set, this outlasts the howling itself: it holds until the loop is silent or the stream
    // is no longer in one.
    playing.hasHowled = stream.isInLoop && (playing.hasHowled || playing.isHowling);
    // The share by which a one-pole filter at this frequency moves per frame: about 0.013 at 48
    // kHz.
    const float step = 2 * std::numbers::pi_v<float> * lowestFrequency / float(block.parts.state.sampleRate);
    bool isSilent = true;
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        float* samples = signal.channels[size_t(slot)];
        float& offset = playing.loopOffsets[size_t(slot)];
        // An offset that remains after `hasHowled` has ended is still processed, until it is small
        // enough to be set to 0 below. Dropping it at once would make a step in the signal.
        if (!samples || !hasSlot(signal.format, slot) || (!playing.hasHowled && offset == 0))
            continue;
        // Measured before the subtraction, so a loop stuck at a constant level does not count as
        // silent.
        isSilent = isSilent && peakOf(samples, block.frames) < inaudible;
        offset = subtractMean(samples, block.frames, offset, step, playing.hasHowled);
        // Also when the samples were no numbers.
        if (!(std::abs(offset) >= inaudible && std::abs(offset) <= kLoudestSample))
            offset = 0;
    }
    // Silence in one channel is not enough: the loop has ended when no processed channel reaches
    // the threshold.
    playing.hasHowled = playing.hasHowled && !isSilent;
}

MDProcInfo GetInputProcInfo(const ProcessBlock& block, const PlannedStream& stream)
{
    const PlannedStream* input = stream.input;
    MDProcInfo silence { .source = input, .sourceTwin = input };
    if (!input || (input->kind == kInputStream && !block.hasInput))
        return silence;

    // This input stands for several mono device channels, which are collected from their own
    // memories. The format is the host's surround format even if a member is missing; its channel
    // is then null, so users must check the pointer as well as the format.
    if (input == block.plan.surroundInput) {
        const auto format = TAudioBusFormat(block.parts.state.surroundFormat.get());
        MDProcInfo signal { .format = format, .source = input, .sourceTwin = input };
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            const PlannedStream* member = block.plan.surroundInputs[size_t(slot)];
            if (member)
                signal.channels[size_t(slot)] = Place(member->memory, block.inputPosition).channel(0);
        }
        return signal;
    }

    const bool isFromDevice = input->kind == kInputStream || input->kind == kInstStream;
    const bool takesAnyFormat = block.parts.state.stereoStreams != 0;
    // Instruments are read at the block's own position, other streams such as busses with the
    // delay offset of the stream that listens, not of the one it listens to.
    const Position position = input->kind == kInputStream ? block.inputPosition
        : isFromDevice                                    ? block.position
                                                          : block.position + stream.delayOffset;
    const bool hearsPair
        = neighbouringHalf(stream) || (isFromDevice && takesAnyFormat && stream.channelMode != kModeMono);
    // If streams can have any format, a bus holds its channels in one memory, so its neighbour is
    // a different signal and must not become the right side. Devices and instruments still use a
    // separate memory per side.
    const bool hasRight = hearsPair && input->neighbour && (isFromDevice || !takesAnyFormat);
    const Place right(hasRight ? input->neighbour->memory : nullptr, position);
    MDProcInfo signal = read(*input, { input->memory, position }, right);
    if (hasRight)
        signal.sourceTwin = input->neighbour;
    // Returns the empty signal rather than the one just read, whose pointers may lead to old
    // samples.
    if (signal.format == kBusUnknown)
        return silence;
    // Without a right side, such a source counts as mono even if its memory has a wider format. A
    // bus in any format keeps its own, for example stereo.
    if (!hasRight && (isFromDevice || !takesAnyFormat))
        signal.format = kBusMono;
    return signal;
}

// ---- Tracks --------------------------------------------------------------------------------------------------------

namespace {

// With the 32-bit host feature, both switches must be on. Otherwise one is enough, but a track on
// a device input also needs the engine flag; a track that hears a bus or an instrument does not.
bool monitorsInput(const ProcessBlock& block, const PlannedStream& track)
{
    if (CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        return track.monitor && track.recordEnabled;
    const bool monitorsAlways = block.parts.state.engineFlags & 0x10;
    return (track.monitor || track.recordEnabled)
        && (monitorsAlways || (track.input && track.input->kind != kInputStream));
}

bool isPunchedOut(const ProcessBlock& block, const PlannedStream& track, int status)
{
    const auto& state = block.parts.state;
    // Decided once for the whole block by its first frame. The end is exclusive: with a range from
    // 1000 to 2000, a block at 1999 is inside and one at 2000 is outside.
    const bool isInside = block.position >= state.punchIn && block.position < state.punchOut;
    return state.recordEnabled && track.recordEnabled && (status & kPunchIsAutomatic) && !isInside;
}

// Returns the sum of the track's playback and its input, as far as the host wants to monitor them.
MDProcInfo monitor(const ProcessBlock& block, const PlannedStream& track, const MDProcInfo& file)
{
    const int status = CMDPelionInterface::GetFastPunchStatus();
    const MDProcInfo input = GetInputProcInfo(block, track);
    if (track.recordEnabled && track.input && track.input->kind == kBusStream && !track.input->enabled)
        LevelMeter(block, input, *track.input->stream);

    // While only monitoring, the file stands still, so its samples must not be repeated in block
    // after block.
    const bool hearsFile = (status & kPunchHearsFile) && !isOnlyMonitoring(block);
    const bool hearsInput = (status & kPunchHearsInput) && !isPunchedOut(block, track, status);
    // The sum is built in the scratch mix, because the memories of the file and the input may be
    // read by other streams too. It is as wide as the widest part that is heard, and at least
    // mono, so plug-ins run even if neither is.
    MDProcInfo sum { .source = input.source, .sourceTwin = input.sourceTwin };
    fillWithSilence(block, sum,
        std::max({kBusMono, hearsFile ? file.format : kBusUnknown, hearsInput ? input.format : kBusUnknown}));
    for (const auto& [isHeard, part] : { std::pair(hearsFile, &file), std::pair(hearsInput, &input) }) {
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            const float* samples = part->channels[size_t(slot)];
            if (isHeard && samples && hasSlot(part->format, slot))
                add(sum.channels[size_t(slot)], samples, block.frames);
        }
    }
    return sum;
}

}  // namespace

bool takeTrackSignal(const ProcessBlock& block, const PlannedStream& track, MDProcInfo& signal)
{
    // Shared by the branches below: one that finds no data leaves it at 0, from which fadeFile()
    // can later rise.
    auto& gain = track.stream->playing.fileGain;
    if (isScrubbing(block.parts.state)) {
        signal = scrub(block, track);
    } else if (isReadFromDisk(block, track, block.position)) {
        // The last argument of fadeFile() tells whether the next block is loaded as well. If it is
        // not, this block is the last chance to fade out before the data are missing.
        signal = ownSignal(block, track);
        fadeFile(block, signal, gain, isReadFromDisk(block, track, block.position + block.frames));
    } else {
        // The data are late, so nothing is read. Starting at 0 makes the file fade in when it is
        // back, instead of jumping to full level.
        gain.startAt(0);
    }
    // This must follow the file's own handling, as monitor() may mix the file with the input.
    if (monitorsInput(block, track)) {
        signal = monitor(block, track, signal);
        return true;
    }
    // Kept streams get silence instead of no signal, so their plug-ins continue while the engine
    // is not playing.
    if (track.stream->kept && (isOnlyMonitoring(block) || signal.format == kBusUnknown)) {
        fillWithSilence(block, signal, kBusMono);
        return true;
    }
    if (!isOnlyMonitoring(block)) {
        // The tail is processed in the format that the stream had last, so that a stereo echo does
        // not become mono when the file ends.
        if (ringsOn(block, *track.stream, signal))
            fillWithSilence(block, signal, std::max(TAudioBusFormat(track.stream->playing.lastFormat.get()), kBusMono));
        return true;
    }
    // Not playing and not monitored: what was read from memory must not be heard. A live track is
    // still visited, a frozen one can be skipped.
    signal.format = kBusUnknown;
    return track.freezeState == kLive;
}

// ---- Auxes ---------------------------------------------------------------------------------------------------------

namespace {

// Effects of an awake aux can produce sound after any length of silence, such as loopers and long echoes.
bool hasToRun(const PlannedStream& aux)
{
    const MDStream& stream = *aux.stream;
    if (stream.kept)
        return true;
    // An effect with flags other than 0 is bypassed and so cannot produce sound by itself.
    return CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine) && stream.silenceMode
        && stream.activity.load().state == kAwake
        && std::ranges::any_of(aux.chain, [](const PlannedPlug& node) { return node.plug->flags == 0; });
}

// Applies the gain of the aux's input to the signal, with a ramp of `rampLength` frames.
void followAuxGain(const ProcessBlock& block, const PlannedStream& aux, MDProcInfo& signal, float gain, Long rampLength)
{
    // The signal is scaled in place, so it must already be a copy in the scratch mix. With a ramp
    // of 64 frames in a block of 512, the function is called for four ramps of 16 frames, then for
    // 448 frames at the constant target.
    aux.stream->playing.auxGain.follow(gain, rampLength, block.frames, [&](Long first, Long frames, GainRamp ramp) {
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            if (hasSlot(signal.format, slot))
                scale(signal.channels[size_t(slot)] + first, frames, ramp);
        }
    });
}

// Reads the extra output of an instrument, which has a separate memory for each channel.
bool takeExtraOutputSignal(const ProcessBlock& block, const PlannedStream& aux, MDProcInfo& signal)
{
    MDStream& stream = *aux.stream;
    if (isOnlyMonitoring(block) && isOnThreadLevel(block) && !stream.kept)
        return !aux.chain.empty();
    if (CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine)) {
        Activity activity = stream.activity;
        // A negative tail means that nothing is left to ring on.
        if (activity.state == kAsleep && activity.tail < 0)
            return false;
        // Unlike an aux with a source, this one has no fade to wait for. If the state has changed
        // since it was read, the exchange fails and the new state stays.
        if (activity.state == kFallingAsleep)
            stream.activity.compare_exchange_strong(activity, Activity { kAsleep, activity.tail });
    }
    // Without a memory, the sound can come from a generator in the chain; it needs an audible
    // format to be run.
    if (!aux.memory) {
        if (playsByItself(aux))
            fillWithSilence(block, signal, kBusMono);
        return true;
    }

    auto& playing = stream.playing;
    const bool wasLoud = std::exchange(playing.loudness, 0.0F) > kSilence;
    const bool isStereo = neighbouringHalf(aux) || aux.channelMode == kModeStereo;
    // An aux for the right channel alone plays the right memory as its single, first channel.
    const Place left(aux.channelMode == kModeRight ? aux.memoryRight : aux.memory, block.position);
    const Place right(isStereo ? aux.memoryRight : nullptr, block.position);
    // Clear both sides first: a side that is skipped below would otherwise hold remains of another
    // stream.
    fillWithSilence(block, signal, isStereo ? kBusStereo : kBusMono);
    float peak = 0;
    for (const auto& [side, place] : { std::pair(0, left), std::pair(1, right) }) {
        // If the instrument has not written to this block, its content is old.
        if (!place.hasSound() || place.memory->position != block.position)
            continue;
        std::copy_n(place.channel(0), block.frames, signal.channels[size_t(side)]);
        // Measured before the gain is applied, so an aux that is turned down does not fall silent
        // while its instrument plays.
        peak = std::max(peak, peakOf(place.channel(0), block.frames));
    }
    followAuxGain(block, aux, signal, stream.preGain, block.parts.state.rampLength);
    // The countdown goes below 0 here, so a block that ends exactly at 0 is still processed. With
    // a hold time and blocks of 512 frames, the countdown is 512, then 0, then -1, and the last of
    // these is silent.
    if (wasLoud || peak > 0 || hasToRun(aux)) {
        playing.holdCountdown = stream.holdTime;
    } else {
        playing.holdCountdown = std::max(playing.holdCountdown - block.frames, -1);
        if (playing.holdCountdown < 0)
            signal.format = kBusUnknown;
    }
    return true;
}

// Requires an aux with an input. An aux that hears an enabled bus also follows the louder side of
// the bus's fader: with a gain of 0.5 and fader gains of 0.8 and 0.4, the result is 0.4.
float auxGain(const PlannedStream& aux)
{
    float gain = aux.stream->preGain;
    if (aux.input->kind == kBusStream && aux.input->enabled) {
        const auto& fader = aux.input->stream->mainOutput().volume;
        gain *= std::max<float>(fader.gainLeft, fader.gainRight);
    }
    return gain;
}

// While loops are interrupted: whether the aux is in one. Each input of the device may hear the output.
bool isInterrupted(const ProcessBlock& block, const PlannedStream& aux)
{
    auto& playing = aux.stream->playing;
    const bool mayHearItself = playing.isHowling || aux.isInLoop || aux.input->kind == kInputStream;
    // Once interrupted, an aux stays so until the time is over, even if it has stopped howling or
    // left the loop by then. Otherwise the loop could close again too early.
    playing.isInterrupted =
        block.position < block.parts.state.loopsOpenUntil && (playing.isInterrupted || mayHearItself);
    return playing.isInterrupted;
}

bool takeSourceSignal(const ProcessBlock& block, const PlannedStream& aux, MDProcInfo& signal)
{
    MDStream& stream = *aux.stream;
    auto& playing = stream.playing;
    Activity activity = stream.activity;
    // A deaf aux ignores its source but can still play its tail.
    const bool isDeaf = activity.state == kAsleep || !stream.silenceMode;
    // The source may already be sounding when the aux wakes, so fade it in.
    if (isDeaf)
        playing.auxGain.startAt(0);
    if (activity.state == kAsleep && activity.tail < 0)
        return false;
    const bool isEnding = activity.state == kFallingAsleep;

    MDProcInfo source = GetInputProcInfo(block, aux);
    if (isDeaf)
        source.format = kBusUnknown;
    // The source's memory belongs to another stream, so copy it before saturating and scaling in
    // place. Saturation comes first, so that the gain acts on a limited signal.
    if (source.format != kBusUnknown) {
        playing.holdCountdown = stream.holdTime;
        signal = source;
        signal.channels = block.scratch.mix.channels();
        copy(block, source.channels, signal.channels, source.format);
        saturateLoop(block, aux, signal);
        // Fades out within the tail, in which the effects ring on.
        const Long fadeLength = std::min(activity.tail / 2, block.parts.state.sampleRate / 4);
        // At 48 kHz, a tail of 10000 frames gives a fade of 5000, and a tail of 48000 is limited
        // to 12000. The fade lasts at least one block, so a tail of 0 does not cut the sound off.
        if (isEnding)
            followAuxGain(block, aux, signal, 0, std::max(fadeLength, block.frames));
        else
            followAuxGain(
                block, aux, signal, isInterrupted(block, aux) ? 0 : auxGain(aux), block.parts.state.rampLength);
    }
    // Comparing with 0 is exact, since SmoothGain ends a fade on the target itself. This must come
    // after the fade above, or the aux would fall asleep one block later.
    if (isEnding && (source.format == kBusUnknown || playing.auxGain.now() == 0))
        stream.activity.compare_exchange_strong(activity, Activity {kAsleep, activity.tail});
    if (source.format != kBusUnknown)
        return true;

    // The source is silent but being listened to, so its next sound is a real beginning and must
    // not be softened by a fade. For a deaf aux, the gain stays at 0.
    if (!isDeaf)
        playing.auxGain.startAnew();
    const bool wasLoud = std::exchange(playing.loudness, 0.0F) >= kSilence;
    // When less than one block is left, the signal stays as it is and no more silence is produced.
    // With a hold time of 1000 and blocks of 512, a loud block sets 1000, the next leaves 488, and
    // the one after stops.
    if (wasLoud || hasToRun(aux))
        playing.holdCountdown = stream.holdTime;
    else if (playing.holdCountdown >= block.frames)
        playing.holdCountdown -= block.frames;
    else
        return true;
    fillWithSilence(block, signal, kBusMono);
    return true;
}

}  // namespace

bool playsByItself(const PlannedStream& aux)
{
    // A generator has to be the first plug-in, as later ones process what it plays. It is asked
    // last, once the cheaper conditions hold.
    MDPlug* plug = aux.chain.empty() ? nullptr : aux.chain.front().plug;
    return aux.stream->kept && plug && plug->isGenerator && plug->PlugInfo(kInfoStillSounds);
}

bool takeAuxSignal(const ProcessBlock& block, const PlannedStream& aux, MDProcInfo& signal)
{
    signal.source = signal.sourceTwin = &aux;
    // A new source may already be sounding, so fade it in.
    auto& playing = aux.stream->playing;
    // The memory identifies the source. If a new source is silent in this block,
    // takeSourceSignal() resets the gain, so that its first sound starts without a fade.
    if (std::exchange(playing.auxSource, aux.memory) != aux.memory)
        playing.auxGain.startAt(0);
    return aux.input ? takeSourceSignal(block, aux, signal) : takeExtraOutputSignal(block, aux, signal);
}

// ---- Instruments ---------------------------------------------------------------------------------------------------

namespace {

// Sends due events to the plug-in, timed events first. Without a plug-in, they are dropped.
void deliverMidi(const ProcessBlock& block, MDStream& stream, MDPlug* plug)
{
    // Moves forward only, so the plug-in receives events in order of time even if some are
    // overdue.
    Position at = block.position;
    while (true) {
        const auto* timed = stream.timedEvents->first();
        const auto* live = stream.liveEvents->first();
        // At the same due time, the timed event goes first.
        const bool isLive = live && (!timed || live->due < timed->due);
        const auto* next = isLive ? live : timed;
        if (!next || next->due >= block.position + block.frames)
            break;
        // Dropped events count too; beginsToWait() measures idleness from here.
        stream.playing.eventsEnd = block.position + block.frames;
        // A live event is placed by its frame within the block, at most on the last one. In a
        // block of 512 frames at 1000, a live event at frame 600 is sent at 1511, and a timed one
        // due at 980 is sent at 1000.
        at = std::max(at, isLive ? block.position + std::min(next->frame, block.frames - 1) : next->due);
        // A copy, as the queue's own event is needed unchanged until it is popped.
        MidiRegion event = *next;
        event.time = eventTime(at + stream.timeOffset);
        event.length = 0;
        event.data1 &= 0x7F;
        // If the same note is still to be ended, end it before it starts again, with a note-on of
        // velocity 0, which means note-off in MIDI.
        if (plug && isLive && event.isNoteOn() && stream.liveEvents->endLateNote(event)) {
            MidiRegion end = event;
            end.data2 = 0;
            plug->MidiEvent(&end, true);
        }
        // A late timed event is sent only if endLateNote() accepts it; otherwise it is removed
        // from the queue unplayed.
        const bool isOverdue = !isLive && event.isLate && !stream.liveEvents->endLateNote(event);
        const bool isPlayed =
            plug && !isOverdue && (event.status != midi::EngineCommand || event.data1 == midi::killVoices);
        if (isPlayed)
            plug->MidiEvent(&event, isLive);
        (isLive ? stream.liveEvents : stream.timedEvents)->pop(isPlayed);
    }
    // Comes after the block's events, so that none of them can move a controller again after the
    // reset. Clearing `isWaiting` lets the instrument process it.
    if (plug && block.resetsControllers) {
        stream.isWaiting = false;
        stream.playing.eventsEnd = block.position + block.frames;
        MDResetControllers(*plug, stream.timedEvents->usedChannels | stream.liveEvents->usedChannels);
    }
}

// Stops processing an idle instrument after two seconds, in which controllers such as the pitch wheel can settle.
bool beginsToWait(const ProcessBlock& block, const PlannedStream& instrument)
{
    MDStream& stream = *instrument.stream;
    // At 48 kHz, an instrument whose last sound and event ended at 100000 can wait in blocks that
    // begin after 196000. A chain of several plug-ins does not wait, since effects may still be
    // sounding.
    const Position end = std::max(stream.playing.soundEnd, stream.playing.eventsEnd);
    if (block.resetsControllers || end + 2 * block.parts.state.sampleRate >= block.position || !stream.silenceMode
        || stream.activity.load().state != kAwake || instrument.chain.size() != 1 || instrument.bouncePlug
        || !instrument.chain.front().plug->WaitsForEvent())
        return false;
    // Set the flag before checking the queues, so that no new event is missed.
    stream.isWaiting = true;
    if (!stream.liveEvents->isEmpty() || !stream.timedEvents->isEmpty())
        stream.isWaiting = false;
    // Read again instead of returning true, because another thread may have cleared the flag for a
    // new event.
    return stream.isWaiting;
}

// After waking, an instrument is skipped until it is played, or until `tailStart` frames have passed.
bool waitsForNote(const ProcessBlock& block, MDStream& stream)
{
    Long left = stream.tailStart;
    if (left == 0)
        return false;
    // With 700 frames left and blocks of 512, the count goes to 188, then to 0; both blocks are
    // skipped and the third is played. If the value was changed meanwhile, the new one stays.
    stream.tailStart.compare_exchange_strong(left, std::max(left - block.frames, 0));
    return true;
}

}  // namespace

void playReWireDevices(const ProcessBlock& block)
{
    const auto& channels = block.parts.reWireChannels;
    DriveReWireDevices(wrapped(block.position), block.frames, block.parts.state.sampleRate, [&](Long channel) {
        ChannelMemory& memory = *channels[size_t(channel)];
        // Set before the channel is written, so the block already has a format for those who read
        // it.
        memory.blockAt(block.position).format = kBusMono;
        return writeExtraOutput(block, memory);
    });
}

bool takeInstrumentSignal(const ProcessBlock& block, const PlannedStream& instrument, MDProcInfo& signal)
{
    MDStream& stream = *instrument.stream;
    const bool isFrozen = instrument.freezeState != kLive;
    // waitsForNote() stands first because it also counts down, which must go on for a frozen
    // instrument too.
    if (waitsForNote(block, stream) || (isFrozen && isOnlyMonitoring(block)))
        return false;
    if (!isFrozen || isReadFromDisk(block, instrument, block.position))
        signal = ownSignal(block, instrument);
    // Without event queues there are no notes to send, and the memory's signal is the whole input.
    if (!stream.liveEvents)
        return true;

    if (stream.playing.isResting)
        stream.playing.holdCountdown = 2 * block.parts.state.sampleRate;
    // Stays null for a frozen instrument, whose sound comes from disk; deliverMidi() then drops
    // its events, so they do not pile up.
    MDPlug* generator = nullptr;
    if (!isFrozen && !instrument.chain.empty() && instrument.chain.front().plug->isGenerator)
        generator = instrument.chain.front().plug;
    // Returns before deliverMidi(), so events stay in their queues here.
    if (isOnlyMonitoring(block) && !stream.kept && isOnThreadLevel(block)) {
        signal.format = kBusUnknown;
        return generator != nullptr;
    }
    const Activity activity = stream.activity;
    if (activity.state != kAwake && activity.tail < 0)
        return false;

    // Must be checked before notes are delivered: a waiting instrument is skipped, and its queues
    // have just been found empty.
    if (generator && beginsToWait(block, instrument))
        return false;
    const bool isBypassed = generator && generator->flags != 0;
    // The generator writes its own sound, so it starts from silence in its output format instead
    // of the stream's memory. If bypassed, it gets mono silence, and its notes are removed without
    // being played.
    if (generator)
        fillWithSilence(block, signal, isBypassed ? kBusMono : generator->outputBusFormat[0]);
    // While the host thread is working on the plug-in, its events stay queued.
    if (!generator || isBypassed || !(generator->isHeld || generator->isForgetting()))
        deliverMidi(block, stream, isBypassed ? nullptr : generator);
    return true;
}
