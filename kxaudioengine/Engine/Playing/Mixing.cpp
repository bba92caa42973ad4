/*
 * Carries a processed signal through metering, panning and volume into the memory of its
 * destination streams. AddToMix is the centre: it picks a target, which may convert the signal and
 * raise the destination's format, and then adds each channel in stretches that end where the next
 * scheduled change begins. Each cell taken from a change queue goes back to the shared pool in the
 * same loop. Converted channels lie in the level's scratch buffers, so a later conversion may
 * overwrite them.
 */
#include "kxaudioengine/Engine/Playing/Mixing.h"

#include <algorithm>
#include <cmath>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/UsableSample.h"

namespace {

// ---- Gains ---------------------------------------------------------------------------------------------------------

void takeLevels(const ProcessBlock& block, MDVolume& volume, Position before)
{
    while (EventCell* change = volume.changes.takeBefore(before)) {
        volume.setLevels(change->first, change->second);
        block.parts.cells.giveBack(change);
    }
}

// ---- Where a signal goes -------------------------------------------------------------------------------------------

struct MixTarget {
    Channels channels {};
    std::array<MDMem*, kNumChannelSlots> blocks {};  // the blocks that contain the channels
    bool exists = false;
    float share = 1;  // of the signal: less if several channels go to the same place

    // Points one slot of the target at a channel of the stream's block for the current position. A
    // stream without memory is left out. A block that lacks the channel still sets `exists`, with
    // a null pointer that the mixing loop skips.
    void add(const ProcessBlock& block, const PlannedStream* stream, int slotThere, int slot)
    {
        if (!stream || !stream->memory)
            return;
        MDMem& memory = stream->memory->blockAt(block.position);
        float* samples = memory.channel(slotThere);
        blocks[size_t(slot)] = &memory;
        channels[size_t(slot)] = samples ? samples + stream->memory->offsetOf(block.position) : nullptr;
        exists = true;
    }
};

// Mixes into a pair of mono streams. If both are the same one (the last of an odd number of outputs, or the only one),
// it gets the mean of both sides.
MixTarget mixIntoPair(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo& signal)
{
    MixTarget target;
    target.add(block, destination.first, 0, 0);
    // Without memory for the first stream nothing is mixed, even if the second one has some.
    if (!target.exists)
        return target;
    target.add(block, destination.second, 0, 1);
    // Both slots then point to the same samples and are added one after the other. With gains of
    // 1, a left sample of 0.8 and a right one of 0.4 give 0.4 + 0.2 = 0.6.
    if (destination.second == destination.first)
        target.share = 0.5F;
    // Only a full pair needs two channels. If the second stream has no memory, the signal keeps
    // its format and just its slot 0 finds a place to go.
    if (target.blocks[1])
        MDConvertBusFormat(block, signal, kBusStereo);
    for (MDMem* memory : { target.blocks[0], target.blocks[1] }) {
        if (memory)
            memory->format.raiseTo(kBusMono);
    }
    return target;
}

// Mixes into the surround outputs.
MixTarget mixIntoMaster(const ProcessBlock& block, MDProcInfo& signal)
{
    MixTarget target;
    // Each speaker is a stream of its own, so the slot selects the stream and the channel within
    // its memory is 0.
    for (int slot = 0; slot < kNumChannelSlots; ++slot)
        target.add(block, block.plan.surroundOutputs[size_t(slot)], 0, slot);
    MDConvertBusFormat(block, signal, TAudioBusFormat(block.parts.state.surroundFormat.get()));
    return target;
}

// Converts the existing content of a bus to the format of a signal that is added.
void widen(const ProcessBlock& block, MixTarget& bus, TAudioBusFormat from, TAudioBusFormat to)
{
    MDProcInfo content { from, bus.channels };
    // The conversion puts new channels into scratch buffers and leaves the bus memory as it was,
    // so the result has to be copied back before the signal is added.
    MDConvertBusFormat(block, content, to);
    copy(block, content.channels, bus.channels, to);
}

// Mixes into a bus that accepts any format. A bus with mono content has the same sound in its first two channels.
MixTarget mixIntoBus(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo& signal)
{
    MixTarget target;
    for (int slot = 0; slot < kNumChannelSlots; ++slot)
        target.add(block, destination.first, slot, slot);
    if (!target.exists)
        return target;
    // All slots were filled from one stream and one position, so the block in slot 0 speaks for
    // the whole bus.
    auto& busFormat = target.blocks[0]->format;
    const auto before = TAudioBusFormat(busFormat.get());
    const MDVolume& volume = *destination.volume;
    if (signal.format == kBusMono && before < kBusStereo) {
        // The sides are equal only if both the gains aimed at and the gains reached so far agree.
        // With both aiming at 1 but standing at 0.2 and 1, the ramps still make the channels
        // differ, so the bus must count as stereo.
        const bool isCentred
            = volume.gainLeft == volume.gainRight && volume.reached[0].now() == volume.reached[1].now();
        MDConvertBusFormat(block, signal, kBusStereo);
        busFormat.raiseTo(isCentred ? kBusMono : kBusStereo);
        return target;
    }
    // The narrower side is converted to the wider one: either the signal or the bus content, not
    // both, as they would share the scratch buffers. A stereo signal on a mono bus needs no
    // widening, because the first two channels of the bus already hold the same sound. A bus of
    // unknown format has no content to convert.
    if (signal.format < before)
        MDConvertBusFormat(block, signal, before);
    else if (signal.format > before && signal.format > kBusStereo && before != kBusUnknown)
        widen(block, target, before, signal.format);
    busFormat.raiseTo(signal.format);
    return target;
}

// Selects the way into the destination and prepares the signal for it. The signal's format and
// channels may be different afterwards, so the caller has to use the changed signal together with
// the returned target.
MixTarget findTarget(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo& signal)
{
    const PlannedStream& first = *destination.first;
    if (first.kind == kMasterStream)
        return mixIntoMaster(block, signal);
    const bool isSingle = destination.second == destination.first;
    const bool takesAnyFormat = block.parts.state.stereoStreams != 0;
    if (isSingle && takesAnyFormat && first.kind == kBusStream)
        return mixIntoBus(block, destination, signal);
    // Two different streams are mixed as a pair in either mode. A single stream that is not a bus
    // comes here only while stereo streams are in use, and gets the mean of both sides.
    if (!isSingle || takesAnyFormat)
        return mixIntoPair(block, destination, signal);

    MixTarget target;
    target.add(block, destination.first, 0, 0);
    if (target.exists) {
        // Only the format changes, so the mix is limited to slot 0 with the left gain. The other
        // channels are not folded in.
        signal.format = kBusMono;
        target.blocks[0]->format.raiseTo(kBusMono);
    }
    return target;
}

// ---- Peaks ---------------------------------------------------------------------------------------------------------

// Starts the next entry once the current one has ended, unless the host has not read the next one yet.
void moveOn(MeterRing& ring, Position position, Long length)
{
    // This thread alone moves `write`, so a relaxed load is enough. `read` is advanced by the host
    // and needs the acquire below.
    const uint32_t write = ring.write.load(std::memory_order_relaxed);
    const uint32_t next = (write + 1) % uint32_t(ring.entries.size());
    // While the host is behind, the current entry stays open and goes on collecting peaks beyond
    // its end, so a peak is held longer instead of being dropped.
    if (position < ring.entries[write].endPos || next == ring.read.load(std::memory_order_acquire))
        return;
    // The next entry must be reset before its index is published. The release store also makes the
    // peaks of the finished entry visible to a reader that acquires `write`.
    ring.entries[next] = { position + length, {} };
    ring.write.store(next, std::memory_order_release);
}

}  // namespace

float LevelMeter(const ProcessBlock& block, const MDProcInfo& signal, MDStream& stream)
{
    MeterRing& ring = stream.meters;
    const Long length = block.parts.sizes.primingLength;
    float loudest = 0;
    for (Long done = 0; done < block.frames;) {
        // The block is measured in pieces so that entries can change within it: 1100 frames with a
        // length of 512 give pieces of 512, 512 and 76. The entry is looked up again for each
        // piece, as moveOn may have advanced the ring.
        const Long frames = std::min(block.frames - done, length);
        auto& entry = ring.entries[ring.write.load(std::memory_order_relaxed)];
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            const float* samples = signal.channels[size_t(slot)];
            if (!samples || !hasSlot(signal.format, slot))
                continue;
            const float peak = peakOf(samples + done, frames);
            // The negated test also catches NaN, for which every comparison is false. Returning at
            // once keeps the damaged value out of the meters and the loudness.
            if (!(peak <= kLoudestSample))
                return peak;
            float& highest = entry.peak[size_t(slot)];
            highest = std::max(highest, peak);
            stream.playing.loudness += highest;
            loudest = std::max(loudest, peak);
        }
        done += frames;
        moveOn(ring, block.position + done, length);
    }
    return loudest;
}

// Takes the changes timed before the block's first frame; later ones stay queued.
void takeDueLevels(const ProcessBlock& block, MDVolume& volume) { takeLevels(block, volume, block.position); }

void skipMix(const ProcessBlock& block, MDVolume& volume)
{
    takeDueLevels(block, volume);
    volume.startAnew();
}

// The signal is passed by value, so that converting it for one destination does not affect the
// caller's copy, which may still go to others in its own format.
void AddToMix(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo signal, bool isAudible,
              MDPlug* bounce)
{
    MDVolume& volume = *destination.volume;
    const bool isBounced = bounce && bounce->flags != 0;
    // A bounce plug-in needs its block even if the signal is silent, so only a path without one
    // can be skipped here.
    if (!isAudible && !isBounced) {
        skipMix(block, volume);
        return;
    }
    MixTarget target = findTarget(block, destination, signal);
    if (!target.exists) {
        takeDueLevels(block, volume);
        return;
    }
    // The plug-in is to receive this signal alone, so whatever the target already contains is
    // cleared first.
    if (isBounced)
        clear(block, target.channels, signal.format);

    bool hasGain = false;
    for (Long done = 0; done < block.frames;) {
        // Changes timed at or before frame `done` are taken now, so the next one lies later and
        // each pass advances. For a block of 512 frames at position 10000 with a change at 10200,
        // the passes cover frames 0 to 199 and 200 to 511.
        takeLevels(block, volume, block.position + done + 1);
        const auto end = Long(volume.changes.nextTimeBefore(block.position + block.frames) - block.position);
        // A path that is being removed ramps down to zero instead of stopping abruptly.
        const float left = volume.isLeaving ? 0 : volume.gainLeft.get();
        const float right = volume.isLeaving ? 0 : volume.gainRight.get();
        for (int slot = 0; slot < kNumChannelSlots; ++slot) {
            if (!hasSlot(signal.format, slot))
                continue;
            const float* from = signal.channels[size_t(slot)];
            float* to = target.channels[size_t(slot)];
            // Left and right gains have no meaning for single surround channels, so all of them
            // use the louder one: 0.3 and 0.9 give 0.9.
            const float level = signal.format > kBusStereo ? std::max(left, right) : slot == 1 ? right : left;
            const float gain = level * target.share;
            const auto mix = [&](Long first, Long frames, GainRamp ramp) {
                if (ramp.isSilence())
                    return;
                hasGain = true;
                if (from && to)
                    add(to + done + first, from + done + first, frames, ramp);
            };
            // The ramp is followed even if the source or target channel is null, so that the
            // reached gain stays right for the next stretch.
            volume.reached[size_t(slot)].follow(gain, block.parts.state.rampLength, end - done, mix);
        }
        done = end;
    }

    // If all gains were silent, nothing was added, and the blocks must not be marked as written on
    // behalf of this signal.
    if (isAudible && hasGain) {
        for (MDMem* memory : target.blocks) {
            if (memory)
                memory->markWritten(block.level);
        }
    }
    if (isBounced) {
        MDPlugInputBusList buses;
        buses.numBuses = 1;
        buses.buses[0] = { signal.format, target.channels.data() };
        bounce->Process(&buses, nullptr, wrapped(block.position), block.frames, 0, nullptr, block.level);
    }
}

void MulVolume(const ProcessBlock& block, float* samples, const PlannedStream& output)
{
    MDVolume& volume = output.stream->mainOutput().volume;
    float gain = volume.isLeaving ? 0 : volume.gainLeft.get();
    const auto& masters = block.plan.ofKind[kMasterStream];
    // The master fader and the dim gain apply only to outputs with a host value of 0. With a fader
    // of 0.5, a master of 0.8 and a dim gain of 1, the result is 0.4.
    if (output.stream->hostValue == 0 && !masters.empty())
        gain *= masters.front()->stream->mainOutput().volume.gainLeft * CMDPelionInterface::GetDimGain();
    volume.reached[0].follow(gain, block.parts.state.rampLength, block.frames,
        [=](Long first, Long frames, GainRamp ramp) { scale(samples + first, frames, ramp); });
}

void ProcessPan(const ProcessBlock& block, MDPlug& node, MDProcInfo& signal)
{
    if (signal.format != node.inputBusFormat[0])
        MDConvertBusFormat(block, signal, node.inputBusFormat[0]);
    MDProcInfo panned = signal;
    panned.format = node.outputBusFormat[0];
    panned.channels = block.scratch.pan.channels();
    auto from = signal.channels;
    auto to = panned.channels;
    // The buses point to the arrays `from` and `to`, not to copies. Updating the arrays in the
    // loop is therefore enough to move both buses to the next stretch.
    MDPlugInputBusList inputs { .numBuses = 1, .buses = { { { signal.format, from.data() }, {} } } };
    MDPlugOutputBusList outputs { .numBuses = 1, .buses = { { { panned.format, to.data() } } } };

    for (Long done = 0; done < block.frames;) {
        // Control changes split the block as volume changes do in AddToMix: each one takes effect
        // at its own frame.
        while (EventCell* change = node.controlChanges.takeBefore(block.position + done + 1)) {
            node.SetControlValue(short(change->first), change->second);
            block.parts.cells.giveBack(change);
        }
        const auto end = Long(node.controlChanges.nextTimeBefore(block.position + block.frames) - block.position);
        for (size_t slot = 0; slot < from.size(); ++slot) {
            from[slot] = signal.channels[slot] ? signal.channels[slot] + done : nullptr;
            to[slot] = panned.channels[slot] + done;
        }
        node.Process(&inputs, &outputs, wrapped(block.position + done), end - done, 0, nullptr, block.level);
        done = end;
    }
    // The signal is replaced only now, as each stretch still reads its original channels.
    signal = panned;
}

// ---- Formats -------------------------------------------------------------------------------------------------------

namespace {

// Which side of a mono or stereo signal each speaker of a surround format plays.
enum Side : uint8_t { Left, Right, Centre, Nowhere };
// Indexed by channel slot and used for slots that the source lacks: slot 4 repeats the left side,
// slot 6 gets the mean of both, and slot 8 stays silent.
constexpr std::array<Side, kNumChannelSlots> kSides
    = { Left, Right, Left, Right, Left, Right, Centre, Centre, Nowhere, Left, Right };

void spread(const ProcessBlock& block, MDProcInfo& signal, TAudioBusFormat target)
{
    const auto& to = block.scratch.converted;
    const float* left = signal.channels[0];
    // A mono source serves as both sides, so the mean for a centre channel is the source itself.
    const float* right = signal.format == kBusMono ? left : signal.channels[1];
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        if (!hasSlot(target, slot) || hasSlot(signal.format, slot))
            continue;
        // A surround source already has its own speakers. Slots that only the target has are
        // filled with silence, not with copies.
        const Side side = signal.format > kBusStereo ? Nowhere : kSides[size_t(slot)];
        const float* from = side == Left ? left : right;
        if (side == Nowhere || !left || !right)
            std::fill_n(to[slot], block.frames, 0.0F);
        else if (side == Centre)
            setMean(to[slot], left, right, block.frames);
        else
            std::copy_n(from, block.frames, to[slot]);
        signal.channels[size_t(slot)] = to[slot];
    }
}

void mixDown(const ProcessBlock& block, MDProcInfo& signal)
{
    CDownMixer& mixer = block.scratch.downMixer;
    // Coefficients are computed again only when the source format differs from the one the mixer
    // was last set up for.
    if (mixer.source() != signal.format) {
        mixer.Coefficients(
            kBusStereo, signal.format, AngleForChannelTab(kBusStereo), AngleForChannelTab(signal.format));
    }
    std::array<const float*, 8> inputs {};
    for (int i = 0; i < channelCount(signal.format); ++i)
        inputs[size_t(i)] = signal.channels[size_t(channelOrder(signal.format)[size_t(i)])];
    const auto& to = block.scratch.converted;
    mixer.Process(inputs.data(), to.channels().data(), block.frames);
    // Only the pointers change. The signal keeps its surround format until MDConvertBusFormat sets
    // the new one, so spread sees slots 0 and 1 as present and leaves the down-mix alone.
    signal.channels[0] = to[0];
    signal.channels[1] = to[1];
}

}  // namespace

void MDConvertBusFormat(const ProcessBlock& block, MDProcInfo& signal, TAudioBusFormat target)
{
    if (signal.format == target || signal.format == kBusUnknown || target == kBusUnknown)
        return;
    // Without the surround feature, only the first two channels are used.
    if (target <= kBusStereo && signal.format > kBusStereo && CMDConfiguration::IsFeatureEnabled(kFeatureSurround))
        mixDown(block, signal);
    auto& channels = signal.channels;
    if (target != kBusMono) {
        spread(block, signal, target);
    } else if (channels[0] && channels[1]) {
        // After a down-mix, channels[0] already is this scratch buffer, so setMean has to work
        // with an output that is also its first input.
        setMean(block.scratch.converted[0], channels[0], channels[1], block.frames);
        channels[0] = block.scratch.converted[0];
    }
    // Pointers in slots that the new format lacks are left in place. Users of the signal must
    // check hasSlot and not rely on null.
    signal.format = target;
}
