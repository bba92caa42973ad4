/*
 * Plays a track's file at a varying speed and in either direction by interpolating between its
 * loaded frames. scrub() first checks that the frames for this block are loaded, then resamples
 * each channel and passes the result to fadeFile. It also looks one block ahead, so that the sound
 * can fade out before the loaded frames or the movement end.
 */
#include "kxaudioengine/Engine/Playing/Scrubbing.h"

#include <algorithm>
#include <cmath>

namespace {

// Number of frames before and after a position that interpolation needs.
constexpr Long kBefore = 1;
constexpr Long kAfter = 2;

// Whether all frames between two positions are loaded.
bool isRead(ChannelMemory& memory, double from, double to)
{
    const Position first = Position(std::floor(std::min(from, to))) - kBefore;
    const Position last = Position(std::floor(std::max(from, to))) + kAfter;
    // The range is shorter than a memory block, so it touches two blocks at most, and checking
    // both ends covers all frames between them.
    return memory.readAt(first) && memory.readAt(last) && last - first < memory.blockAt(first).frames;
}

// Interpolates smoothly between the middle two of four samples.
float between(const float (&samples)[4], float phase)
{
    const auto [a, b, c, d] = samples;
    // Phase 0 gives b and phase 1 gives c. The outer samples only shape the curve; its slope at b
    // is (c - a) / 2.
    return b + phase * 0.5F * (c - a + phase * (2 * a - 5 * b + 4 * c - d + phase * (3 * (b - c) + d - a)));
}

void resample(const ProcessBlock& block, ChannelMemory& memory, int slot, float* to)
{
    for (Long i = 0; i < block.frames; ++i) {
        const double place = block.scrubFrom + i * block.scrubStep;
        const auto frame = Position(std::floor(place));
        float samples[4] {};
        for (Long near = -kBefore; near <= kAfter; ++near) {
            // In mono memory, the second slot reads the first channel. A channel that is missing
            // leaves its sample at 0.
            const MDMem& from = memory.blockAt(frame + near);
            if (const float* channel = from.channel(slot == 1 && from.format <= kBusMono ? 0 : slot))
                samples[near + kBefore] = channel[memory.offsetOf(frame + near)];
        }
        // The phase is at least 0 and below 1, as floor also rounds negative places down.
        to[i] = between(samples, float(place - frame));
    }
}

}  // namespace

MDProcInfo scrub(const ProcessBlock& block, const PlannedStream& track)
{
    MDProcInfo signal {.source = &track, .sourceTwin = track.linked ? track.linked : &track};
    if (!track.memory)
        return signal;
    auto& gain = track.stream->playing.fileGain;
    const double end = block.scrubFrom + block.frames * block.scrubStep;
    const double next = end + block.frames * block.scrubStep;
    // False if the position stands still or the next block, assumed to have the same step, is not
    // loaded. This block then fades out.
    const bool goesOn = block.scrubStep != 0 && isRead(*track.memory, end, next);
    // Once the fade has reached 0, the track stays silent until it can go on. Starting at 0 makes
    // it fade in then.
    if (!isRead(*track.memory, block.scrubFrom, end) || (!goesOn && gain.now() <= 0)) {
        gain.startAt(0);
        return signal;
    }

    ChannelMemory* const right = track.linked ? track.linked->memory : nullptr;
    signal.format = right ? kBusStereo : kBusMono;
    // The block may begin and end in memory blocks of different formats, so the larger format is
    // used.
    for (const double place : {block.scrubFrom, end})
        signal.format = std::max(signal.format, TAudioBusFormat(track.memory->blockAt(Position(place)).format.get()));
    signal.channels = block.scratch.mix.channels();
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        if (!hasSlot(signal.format, slot))
            continue;
        // The linked track supplies the second channel from its own first one.
        if (slot == 1 && right)
            resample(block, *right, 0, signal.channels[1]);
        else
            resample(block, *track.memory, slot, signal.channels[size_t(slot)]);
    }
    fadeFile(block, signal, gain, goesOn);
    return signal;
}

void fadeFile(const ProcessBlock& block, const MDProcInfo& signal, SmoothGain& gain, bool goesOn)
{
    // The ramp is as long as the block, so a fade from 1 to 0 fits into the last block that can be
    // played.
    gain.follow(goesOn ? 1 : 0, block.frames, block.frames, [&](Long first, Long frames, GainRamp ramp) {
        for (int slot = 0; slot < kNumChannelSlots && !ramp.isUnity(); ++slot) {
            if (hasSlot(signal.format, slot) && signal.channels[size_t(slot)])
                scale(signal.channels[size_t(slot)] + first, frames, ramp);
        }
    });
}
