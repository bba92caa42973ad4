/*
 * Runs a plug-in over a block, split wherever a control change is due, and collects the memory
 * that each call reads and writes. For each stretch, processPlug first applies the controls, then
 * builds the bus lists and calls the worker. Extra outputs are written directly into their own
 * stream memory; mixExtraOutputs can afterwards add selected ones to the main output. Pointers are
 * taken for the start of the block and shifted to the stretch in one place.
 */
#include "kxaudioengine/Engine/Playing/PlugCall.h"

#include <algorithm>

#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

namespace {

void takeControls(const ProcessBlock& block, MDPlug& plug, Position before)
{
    while (EventCell* change = plug.controlChanges.takeBefore(before)) {
        // The twin gets each change together with the plug-in, so both have the same settings. The
        // cell is given back only after both have read it.
        if (plug.nodeTwin)
            plug.nodeTwin->SetControlValue(short(change->first), change->second);
        plug.SetControlValue(short(change->first), change->second);
        block.parts.cells.giveBack(change);
    }
}

// Returns the plug-in's side-chain signal; all channels are null if there is none.
Channels sideChain(const ProcessBlock& block, const PlannedStream* source)
{
    Channels channels {};
    if (!source || !source->memory)
        return channels;
    const bool isInput = source->kind == kInputStream;
    // An input stream depends on whether the block has input, and an audio stream on the run
    // state; other kinds count as playing.
    const bool isPlaying = isInput ? block.hasInput : source->kind != kAudioStream || block.parts.state.runState >= 0;
    const Position position = isInput ? block.inputPosition : block.position;
    const auto hear = [&](const PlannedStream& stream, int slot) -> float* {
        const MDMem& memory = stream.memory->blockAt(position);
        float* samples = memory.channel(slot);
        // Null means that the channel does not exist. An existing channel without current sound
        // yields the silence buffer instead, so that the plug-in can still read it.
        if (!samples)
            return nullptr;
        if (!isPlaying || !memory.isWritten())
            return block.scratch.silence.data();
        return samples + stream.memory->offsetOf(position);
    };
    for (int slot = 0; slot < kNumChannelSlots; ++slot)
        channels[size_t(slot)] = hear(*source, slot);
    // The linked stream is the other half of a pair: its slot 0 becomes the right channel. Without
    // a second channel, the left one is used for both sides.
    if (source->linked && source->linked->memory)
        channels[1] = hear(*source->linked, 0);
    if (!channels[1])
        channels[1] = channels[0];
    return channels;
}

// The bus lists for one call. Channels start at frame `done` of the block.
class Buses {
public:
    // The bus lists point into this object, to the shifted channels and to the copy of the block,
    // so it has to stay in place until the plug-in returns.
    Buses(const ProcessBlock& block, const PlannedPlug& node, const PlugCall& call, Long done, Long frames)
        : m_part(block), m_done(done)
    {
        const MDPlug& plug = *node.plug;
        m_part.position += done;
        m_part.inputPosition += done;
        m_part.frames = frames;
        m_main = advanced(call.input.channels);
        inputs.numBuses = plug.numInputBuses;
        inputs.converted = call.isConverted;
        inputs.block = &m_part;
        inputs.deviceStreams = node.deviceStreams;
        inputs.buses[0] = { call.input.format, m_main.data() };
        if (plug.numInputBuses > 1) {
            m_side = advanced(sideChain(block, node.sideChain));
            inputs.buses[1] = { plug.inputBusFormat[1], m_side.data() };
        }

        addOutput(plug.outputBusFormat[0], [&](int slot) { return call.output[size_t(slot)]; });
        auto extra = plug.extraOutputs.begin();
        for (Long bus = 1; bus < plug.numOutputBuses; ++bus) {
            const TAudioBusFormat format = plug.outputBusFormat[size_t(bus)];
            // The whole block is passed to writeExtraOutput, not m_part, because addOutput shifts
            // the pointer by `done` itself. With m_part the offset would count twice.
            const bool fits = addOutput(format, [&](int slot) {
                const bool exists = hasSlot(format, slot) && extra != plug.extraOutputs.end();
                return exists ? writeExtraOutput(block, **extra++) : nullptr;
            });
            // Buses after the first one that does not fit are left out, so that those passed on
            // keep their numbers.
            if (!fits)
                break;
        }
    }

    MDPlugInputBusList inputs;
    MDPlugOutputBusList outputs;

private:
    float* advanced(float* samples) const { return samples ? samples + m_done : nullptr; }
    Channels advanced(Channels channels) const
    {
        for (float*& samples : channels)
            samples = advanced(samples);
        return channels;
    }

    // Returns false if there is no room for another bus.
    template <typename Find>
    bool addOutput(TAudioBusFormat format, Find find)
    {
        // Up to stereo, the format's value serves as the number of channels. A surround bus takes
        // a place for each slot, with null in those that its format lacks.
        const int slots = format <= kBusStereo ? int(format) : kNumChannelSlots;
        if (m_used + slots > kMaxOutputChannels)
            return false;
        outputs.buses[size_t(outputs.numBuses++)] = { format, &m_outputs[size_t(m_used)] };
        for (int slot = 0; slot < slots; ++slot)
            m_outputs[size_t(m_used++)] = advanced(find(slot));
        return true;
    }

    ProcessBlock m_part;
    const Long m_done;
    Channels m_main {};
    Channels m_side {};
    std::array<float*, kMaxOutputChannels> m_outputs {};
    int m_used = 0;
};

}  // namespace

void processPlug(const ProcessBlock& block, const PlannedPlug& node, const PlugCall& call)
{
    MDPlug& plug = *node.plug;
    for (Long done = 0; done < block.frames;) {
        // Taking changes up to and including frame `done` ensures that the next one lies later, so
        // no stretch is empty.
        takeControls(block, plug, block.position + done + 1);
        const auto end = Long(plug.controlChanges.nextTimeBefore(block.position + block.frames) - block.position);
        const Buses buses(block, node, call, done, end - done);
        // The worker is told a position that is ahead by the latency: frame 200 of a block at
        // 10000 with 64 frames of latency gives 10264 before wrapping.
        const Long position = wrapped(block.position + done + call.latencyAhead);
        call.worker->Process(
            &buses.inputs, &buses.outputs, position, end - done, call.latencyAhead, call.tuning, block.level);
        done = end;
    }
}

void takeDueControls(const ProcessBlock& block, MDPlug& plug)
{
    // Covers the whole block, as no stretches are processed in which later changes could be taken.
    takeControls(block, plug, block.position + block.frames);
}

float* writeExtraOutput(const ProcessBlock& block, ChannelMemory& output)
{
    MDMem& memory = output.blockAt(block.position);
    // The block is stamped and marked as written before the plug-in fills it, so readers of this
    // output do not take it for silence.
    memory.position = block.position;
    memory.markWritten(block.level);
    return memory.channel(0) + output.offsetOf(block.position);
}

void mixExtraOutputs(const ProcessBlock& block, const PlannedPlug& node, const Channels& output, TAudioBusFormat format)
{
    const MDPlug& plug = *node.plug;
    const int first = channelCount(plug.outputBusFormat[0]);
    // Extra outputs are numbered after the largest possible number of channels of the first bus.
    const int firstSlot = first <= 2 ? first : kNumChannelSlots;
    for (int i = 0; i < int(plug.extraOutputs.size()); ++i) {
        const uint64_t slot = uint64_t(1) << (firstSlot + i);
        // An output is mixed only if the plug-in's mask selects it and this node does not exclude
        // it.
        if (!(plug.extraOutputMask & slot) || (node.extraOutputExclude & slot))
            continue;
        const float* sound = writeExtraOutput(block, *plug.extraOutputs[size_t(i)]);
        if (peakOf(sound, block.frames) == 0)
            continue;
        const int channel = first + i;
        const bool isStereo = plug.stereoOutputMask & uint64_t(1) << channel;
        for (int side = 0; side < 2; ++side) {
            // A stereo output goes to one side at full level, even channels left and odd ones
            // right: after a stereo main bus, channels 2 and 3 form a pair. A mono output goes to
            // both sides, 3 dB lower.
            if (hasSlot(format, side) && (!isStereo || side == channel % 2))
                add(output[size_t(side)], sound, block.frames, GainRamp { isStereo ? 1.0F : kMinus3dB, 0 });
        }
    }
}
