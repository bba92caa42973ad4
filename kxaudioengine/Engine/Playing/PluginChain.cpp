/*
 * Runs one block of a stream through its plug-ins in order, with what surrounds that: crossfades
 * between dry and processed signal, handing the rest of the chain to another machine, ending an
 * instrument's signal after silence, and fading out a tail. A silent block only keeps the plug-ins
 * up to date. The signal moves between the caller's buffers and spare ones and is copied back at
 * the end. State that must outlast the block lives in the stream and its plug-ins. The tail comes
 * last, as it depends on whether the chain still sounds.
 */
#include "kxaudioengine/Engine/Playing/PluginChain.h"

#include <algorithm>
#include <utility>

#include "kxaudioengine/Engine/Handoff/Claim.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/Playing/Mixing.h"
#include "kxaudioengine/Engine/Playing/PlugCall.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

namespace {

// Lives for one block: PluginProcess creates it and calls run() once, so the flags below start as
// false for each block.
class ChainRun {
public:
    ChainRun(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal)
        : m_block(block), m_planned(stream), m_stream(*stream.stream), m_signal(signal),
          m_isReduced(CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine)), m_latencyAhead(m_stream.timeOffset)
    {
    }

    void run()
    {
        if (m_signal.format == kBusUnknown)
            runSilence();
        else
            runSignal();
        m_stream.holdTime = m_hasProcessed ? 2 * m_block.parts.state.sampleRate : 0;
        runOutTail();
    }

private:
    // A plug-in that is not on gets a wanted gain of 0, so runPlug fades it out before it stops
    // processing it.
    bool isOn(const MDPlug& plug) const
    {
        return plug.flags == 0 && !plug.isLeaving && !plug.isForgetting() && !m_block.parts.state.isMutedByLoss();
    }

    void runSilence()
    {
        for (const auto& node : m_planned.chain) {
            const Claim use(node.plug->inUse);
            if (!use)
                continue;
            // True for the first silent block right after a processed one, as runSignal stores the
            // end of its block there.
            if (m_block.position == m_stream.playing.signalEnd)
                node.plug->WillProcessBlock();
            takeDueControls(m_block, *node.plug);
            // Nothing is heard, so the gain jumps to its target, and no old crossfade is left when
            // the signal returns.
            node.plug->wet.startAt(isOn(*node.plug) ? 1.0F : 0.0F);
        }
        if (MDPlug* bounce = m_planned.bouncePlug)
            bounce->Process(nullptr, nullptr, wrapped(m_block.position), m_block.frames, 0, nullptr, m_block.level);
    }

    void runSignal()
    {
        // Plug-ins that do not work in place swap buffers, so the result may end up elsewhere. The
        // caller's buffers are remembered to bring it back.
        const Channels own = m_signal.channels;
        m_spare = m_block.scratch.plug.channels();
        if (m_stream.playing.isResting) {
            for (const auto& node : m_planned.chain)
                node.plug->wet.startAnew();
        }
        const Long firstRemote = firstRemotePlug();
        // Stops once the format is kBusUnknown, as after endWhenSilent: there is nothing left for
        // later plug-ins.
        for (size_t i = 0; i < m_planned.chain.size() && m_signal.format != kBusUnknown; ++i) {
            const auto& node = m_planned.chain[i];
            // An index of -1 matches no plug-in. If the remote start fails, m_isRemote stays false
            // and the plug-ins run here.
            if (Long(i) == firstRemote)
                m_isRemote = startRemote(*node.plug);
            runPlug(node);
            if (node.plug->isGenerator && m_stream.timedEvents && !m_isRemote)
                endWhenSilent(*node.plug);
        }
        if (m_isRemote)
            CMDNodeInterface::EndStream(m_block.parts.nodeMaster, &m_stream, &m_signal, m_signal.format);
        // After two swaps, for instance, the signal is back in its own buffers, and copy skips
        // equal pointers.
        copy(m_block, m_signal.channels, own, m_signal.format);
        m_signal.channels = own;
        m_stream.playing.signalEnd = m_block.position + m_block.frames;
    }

    // ---- One plug-in -----------------------------------------------------------------------------------------------

    void runPlug(const PlannedPlug& node)
    {
        MDPlug& plug = *node.plug;
        const Claim use(plug.inUse);
        // A plug-in that is held or could not be claimed is not processed, so there is no fade:
        // the gain drops to 0 at once.
        if (!use || plug.isHeld)
            plug.wet.startAt(0);
        const float wanted = use && !plug.isHeld && isOn(plug) ? 1.0F : 0.0F;
        const float reached = plug.wet.now();
        const bool isAway = wanted == 0 && reached <= 0;
        // No crossfade is needed if the gain is 1 and stays there. A negative gain with a wanted
        // gain of 1 does not count as a crossfade either.
        const bool isFading = !isAway && reached >= 0 && (reached != 1 || wanted != 1);
        // After a gap, the input that the plug-in still holds is out of date, so filling starts
        // over.
        if (plug.processedTo != m_block.position)
            plug.numProcessed = 0;
        // With a latency of 512 and a ramp of 256, filling takes 768 frames. In blocks of 256,
        // numProcessed is 0, 256 and 512 in three filling blocks; the fourth finds 768 and starts
        // the crossfade.
        const bool isFilling = reached == 0 && plug.numProcessed < lengthToFill(plug);

        // Delays the dry signal by the plug-in's latency.
        MDProcInfo dry = m_signal;
        // The dry signal needs its own buffers: an in-place plug-in overwrites the signal, and the
        // delay must not change what the plug-in reads.
        if (node.bypassDelay || isFading) {
            dry.channels = m_block.scratch.dry.channels();
            copy(m_block, m_signal.channels, dry.channels, dry.format);
        }
        // The delay line also runs while the plug-in is fully on, so that it already holds the
        // recent signal when a bypass begins.
        if (node.bypassDelay) {
            if (node.bypassDelay->format() == kBusMono && dry.format != kBusMono)
                MDConvertBusFormat(m_block, dry, kBusMono);
            node.bypassDelay->process(dry.channels.data(), dry.channels.data(), m_block.frames);
        }
        // This leaves processedTo behind, so the plug-in fills again when it is next switched on.
        if (isAway) {
            plug.wet.startAt(0);
            takeDueControls(m_block, plug);
            if (plug.isGenerator)
                clear(m_block, m_signal.channels, m_signal.format);
            else
                replaceSignal(dry);
            return;
        }

        if (isFading)
            prepareFade(dry, plug);
        // Scales the signal in place, so the dry signal must have been copied before. Filling
        // implies a crossfade, so it has been.
        if (isFilling)
            beginInput(plug);
        process(node);
        plug.numProcessed += m_block.frames;
        plug.processedTo = m_block.position + m_block.frames;
        // While filling, the target stays 0; otherwise the gain would leave 0 and isFilling would
        // end early.
        plug.wet.follow(isFilling ? 0 : wanted, m_block.parts.state.rampLength, m_block.frames,
            [&](Long first, Long frames, GainRamp wet) { fadeOver(dry.channels, first, frames, wet); });
    }

    // For so many frames after it was switched on, a plug-in is processed, but the dry signal is heard: until its
    // latency has passed, and its input has faded in.
    Long lengthToFill(MDPlug& plug) const
    {
        return plug.isGenerator ? 0 : plug.PlugInfo(kInfoLatency) + m_block.parts.state.rampLength;
    }

    // Fades in the input. If it began at once, so would each echo, with a click.
    void beginInput(MDPlug& plug)
    {
        // Later filling blocks continue the ramp where the previous one ended.
        if (plug.numProcessed == 0)
            plug.input.startAt(0);
        plug.input.follow(
            1, m_block.parts.state.rampLength, m_block.frames, [&](Long first, Long frames, GainRamp ramp) {
                for (int slot = 0; slot < kNumChannelSlots; ++slot) {
                    float* samples = m_signal.channels[size_t(slot)];
                    if (samples && hasSlot(m_signal.format, slot) && !ramp.isUnity())
                        scale(samples + first, frames, ramp);
                }
            });
    }

    void process(const PlannedPlug& node)
    {
        MDPlug& plug = *node.plug;
        PlugCall call { .input = m_signal, .output = m_spare, .worker = &plug, .latencyAhead = m_latencyAhead };
        const TAudioBusFormat format = plug.inputBusFormat[0];
        if (format != kBusUnknown && format != m_signal.format) {
            MDConvertBusFormat(m_block, call.input, format);
            call.isConverted = true;
        }
        // Both slots share one buffer, so a read of the second channel also finds the mono signal.
        if (format == kBusMono)
            call.input.channels[1] = call.input.channels[0];
        if (m_stream.takesTuning)
            call.tuning = m_block.tuning;
        plug.SetNodeProcessing(m_isRemote);
        // The twin only takes over the processing; formats, latency and inPlace are still read
        // from the local plug-in.
        if (m_isRemote && plug.nodeTwin)
            call.worker = plug.nodeTwin;
        processPlug(m_block, node, call);

        // In place, the result is in the input buffers, which may be those of the conversion.
        // Otherwise the output buffers become the signal and the old signal buffers become the
        // spare ones, without copying.
        if (plug.inPlace)
            m_signal.channels = call.input.channels;
        else
            m_spare = std::exchange(m_signal.channels, m_spare);
        m_signal.format = plug.outputBusFormat[0];
        mixExtraOutputs(m_block, node, m_signal.channels, m_signal.format);
        m_latencyAhead = std::max(m_latencyAhead - plug.PlugInfo(kInfoLatency), 0);
        plug.hasProcessed = 1;
        m_hasProcessed = true;
    }

    // Converts the dry signal to the plug-in's output format, in the scratch buffers for dry signals.
    void prepareFade(MDProcInfo& dry, const MDPlug& plug) const
    {
        const TAudioBusFormat format = plug.outputBusFormat[0];
        const Channels& own = m_block.scratch.dry.channels();
        if (plug.isGenerator) {
            clear(m_block, own, format);
        } else {
            // Both signals need the same format, as fadeOver mixes them slot by slot.
            MDConvertBusFormat(m_block, dry, format);
            copy(m_block, dry.channels, own, format);
        }
        dry.channels = own;
    }

    void replaceSignal(const MDProcInfo& dry)
    {
        copy(m_block, dry.channels, m_signal.channels, dry.format);
        m_signal.format = dry.format;
    }

    void fadeOver(const Channels& dry, Long first, Long frames, GainRamp wet)
    {
        if (wet.isUnity())
            return;
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            float* samples = m_signal.channels[size_t(slot)];
            if (!samples || !hasSlot(m_signal.format, slot))
                continue;
            scale(samples + first, frames, wet);
            // Both gains add up to 1 in each frame: if wet starts at 0.25 with step 0.001, dry
            // starts at 0.75 with step -0.001.
            add(samples + first, dry[size_t(slot)] + first, frames, GainRamp { 1 - wet.from, -wet.step });
        }
    }

    // ---- Other machines --------------------------------------------------------------------------------------------

    // Index of the first plug-in that runs on another machine; -1 if all run here.
    Long firstRemotePlug() const
    {
        NodeMaster master = m_block.parts.nodeMaster;
        // Other machines are used only on level 0 and only for live signals; an offline bounce or
        // a freeze state other than kLive keeps the chain here.
        if (!master || m_block.level != 0 || m_block.parts.state.offlineBounce || m_planned.freezeState != kLive
            || CMDNodeInterface::GetButtonStatus(master, &m_stream) != kNodeOn)
            return -1;
        return CMDNodeInterface::GetFirstNodePluginIndex(master, &m_stream);
    }

    bool startRemote(MDPlug& plug)
    {
        MDPlugInputBusList input { .numBuses = 1, .buses = { { { m_signal.format, m_signal.channels.data() }, {} } } };
        return plug.nodeTwin && CMDNodeInterface::StartStream(m_block.parts.nodeMaster, &m_stream, &input) != 0;
    }

    // ---- The end of a sound ----------------------------------------------------------------------------------------

    // After two seconds of silence, ends the instrument's signal; with kFeatureReducedEngine, also puts it to sleep.
    void endWhenSilent(MDPlug& instrument)
    {
        auto& playing = m_stream.playing;
        // Reading the loudness also resets it, so that an old peak does not keep the instrument
        // going.
        const bool wasLoud = std::exchange(playing.loudness, 0.0F) > kSilence || m_planned.bouncePlug;
        const bool isAwake = m_stream.activity.load().state == kAwake;
        // A stream that is awake and was loud is kept anyway, so its samples need no check. The
        // limits are about -66 dB and -120 dB.
        if (!(wasLoud && isAwake) && instrument.extraOutputMask != 0)
            m_isSounding = isLouderThan(!isAwake || (m_isReduced && !m_stream.silenceMode) ? 0x1p-11F : 0x1p-20F);
        if (m_isReduced) {
            m_isSounding = m_isSounding
                || std::any_of(m_planned.chain.begin(), m_planned.chain.end(),
                    [](const auto& node) { return node.plug->PlugInfo(kInfoStillSounds) != 0; });
        }

        const bool isKept = m_isReduced ? m_stream.silenceMode : m_stream.kept;
        if (wasLoud || m_isSounding || isKept) {
            playing.holdCountdown = 2 * m_block.parts.state.sampleRate;
            return;
        }
        // At 48000 Hz the countdown starts at 96000. In blocks of 512, 256 frames are left after
        // 187 quiet blocks, and the 188th ends the signal. The lower bound of -1 keeps a long
        // silence from counting on.
        playing.holdCountdown = std::max(playing.holdCountdown - m_block.frames, -1);
        if (playing.holdCountdown >= 0)
            return;
        m_signal.format = kBusUnknown;
        if (m_isReduced) {
            // If another thread changes the activity after this read, the exchange fails and that
            // change stays.
            Activity before = m_stream.activity;
            m_stream.activity.compare_exchange_strong(before, Activity { kAsleep, -1 });
        }
    }

    bool isLouderThan(float limit) const
    {
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            const float* samples = m_signal.channels[size_t(slot)];
            if (samples && hasSlot(m_signal.format, slot) && peakOf(samples, m_block.frames) > limit)
                return true;
        }
        return false;
    }

    // Counts down the stream's remaining tail. It fades meanwhile, as a reverb may still be loud.
    void runOutTail()
    {
        constexpr Long secondsOfFade = 2;
        float& gain = m_stream.playing.tailGain;
        const float from = gain;
        Activity before = m_stream.activity;
        // A negative tail means that none is running. The gain then returns to 1 within this
        // block, which undoes an interrupted fade.
        if ((before.state == kAwake && m_stream.silenceMode) || before.tail < 0) {
            gain = 1;
            return fade(from, gain);
        }
        const bool isLast = before.tail < m_block.frames;
        // While the chain still sounds, neither the tail nor the gain moves on, except in the last
        // block.
        if (m_isSounding && !isLast)
            return fade(from, from);
        const Long left = before.tail - m_block.frames;
        // The factors multiply to a straight line. With a tail of 1000 and blocks of 400, the gain
        // is 600/1000 = 0.6, then 0.6 * 200/600 = 0.2, then 0 in the last block.
        if (isLast)
            gain = 0;
        else if (before.tail <= secondsOfFade * m_block.parts.state.sampleRate)
            gain *= float(left) / float(before.tail);
        fade(from, gain);
        if (isLast)
            gain = 1;  // for the next time
        // Stores a negative tail after the last block, which ends the countdown. If another thread
        // has changed the activity meanwhile, its value stays.
        m_stream.activity.compare_exchange_strong(before, Activity {before.state, left});
    }

    void fade(float from, float to)
    {
        if (from == 1 && to == 1)
            return;
        // The last frame gets the full change, so the next block can continue from `to` without a
        // jump.
        const GainRamp ramp {from, (to - from) / float(m_block.frames)};
        for (int side = 0; side < 2; ++side) {
            if (m_signal.channels[size_t(side)] && hasSlot(m_signal.format, side))
                scale(m_signal.channels[size_t(side)], m_block.frames, ramp);
        }
        if (m_isReduced && m_stream.kind == kInstStream && !m_planned.chain.empty()) {
            for (const auto& output : m_planned.chain.front().plug->extraOutputs)
                scale(writeExtraOutput(m_block, *output), m_block.frames, ramp);
        }
    }

    const ProcessBlock& m_block;
    const PlannedStream& m_planned;
    MDStream& m_stream;
    MDProcInfo& m_signal;
    const bool m_isReduced;

    Channels m_spare {};  // output buffers for the next plug-in
    Long m_latencyAhead;  // total latency of the plug-ins that are still to come
    bool m_isRemote = false;
    bool m_hasProcessed = false;
    bool m_isSounding = false;
};

}  // namespace

TAudioBusFormat PluginProcess(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal)
{
    ChainRun(block, stream, signal).run();
    return signal.format;
}
