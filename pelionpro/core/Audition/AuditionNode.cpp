/*
 * Mixes auditioned loops into the engine's output. The main thread hands a voice over through
 * m_loops; on the real-time thread, Process() splits each block where the next loop must start,
 * takes that loop there and lets the previous one fade out beside it. The song's position is
 * computed once per block and then advanced by frames for each piece. Two atomic flags tell the
 * main thread that a loop has ended or has lost the beat.
 */
#include "pelionpro/core/Audition/AuditionNode.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "pelionpro/core/Time/Transport.h"

namespace pelion {

namespace {

constexpr float kFadeSeconds = 0.005F;

}  // namespace

// ---- The main thread -----------------------------------------------------------------------------------------------

void AuditionNode::play(std::shared_ptr<LoopVoice> loop)
{
    m_loops.replace(std::move(loop));
    // Reset after the replacement: before it, render() could still find the old loop ended with no
    // news waiting, and set the flag again.
    m_hasEnded = false;
}

Long AuditionNode::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    m_rate = sampleRate;
    return MDPlug::Load(blockSize, sampleRate, largestBlock);
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

Long AuditionNode::PlugInfo(short selector)
{
    switch (selector) {
    case kInfoStillSounds:
    case kInfoAlwaysRuns:
    case kInfoNeedsLiveLevel: return 1;
    default: return MDPlug::PlugInfo(selector);
    }
}

SongMoment AuditionNode::songAt(Long position) const
{
    const auto song = transport ? transport->songPosition(position) : KxDSPSongPosition();
    // Beats become quarter notes: 3 beats of 6/8 are 3 * 4 / 8 = 1.5 quarters. A tempo of 120 at
    // 48000 Hz gives 120 / 60 / 48000 = 1/24000 quarters per frame.
    return {song.isPlaying, song.beats * 4 / song.beatUnit, song.tempo / 60 / m_rate};
}

// Returns the frame at which the next loop starts, or `frames` if it does not start in this block.
int32_t AuditionNode::startOfNext(const SongMoment& now, int32_t frames) const
{
    // There is room for only one fading loop, so the next one waits until m_ending is free.
    if (!m_loops.hasNews() || m_ending)
        return frames;
    if (!now.isPlaying)
        return 0;
    // A position that rounding has put just past a beat still counts as that beat, instead of
    // waiting for the next one. The slightly negative distance is then clamped to 0.
    constexpr double kRounding = 1e-6;
    const double quartersPerBeat = 4.0 / transport->meter.load().denominator;
    const double beat = std::ceil(now.quarters / quartersPerBeat - kRounding) * quartersPerBeat;
    return int32_t(std::clamp((beat - now.quarters) / now.quartersPerFrame, 0.0, double(frames)));
}

void AuditionNode::takeNext(const SongMoment& now)
{
    // The old voice must be fetched before takeNews() puts the new one in its place.
    m_ending = m_loops.current();
    m_endingGain = 1;
    if (m_ending)
        m_ending->end();
    m_loops.takeNews();
    m_loops.current()->start(now);
}

void AuditionNode::Process(const MDPlugInputBusList*, const MDPlugOutputBusList* outputs, Long position, Long frames,
    Long, const float*, eProcessLevel)
{
    const auto& output = outputs->buses[0];
    // With a mono bus, both entries are the same channel, and render() adds both sides to it.
    const std::array channels {output.channels[0], output.channels[numChannels(output) - 1]};
    for (float* channel : channels)
        std::fill_n(channel, frames, 0.0F);
    const SongMoment begin = songAt(position);
    // With 512 frames and a beat at frame 300, the pieces are 256 and 44 frames; then the next
    // loop is taken and 212 frames follow.
    for (int32_t done = 0; done < frames;) {
        const SongMoment now = begin.after(done);
        const int32_t left = std::min(frames - done, LoopVoice::kMostFrames);
        const int32_t count = startOfNext(now, left);
        if (count == 0) {
            takeNext(now);
            continue;
        }
        const std::array<float*, 2> place {channels[0] + done, channels[1] + done};
        render(place.data(), count, now);
        done += count;
    }
    watchBeat(begin);
}

void AuditionNode::render(float* const* outputs, int32_t frames, const SongMoment& now)
{
    std::array<std::array<float, LoopVoice::kMostFrames>, 2> sound;
    float* const sides[] = {sound[0].data(), sound[1].data()};
    LoopVoice* current = m_loops.current();
    for (LoopVoice* loop : {m_ending, current}) {
        if (!loop || loop->hasEnded())
            continue;
        loop->render(sides, frames, now);
        // The fade takes 240 frames at 48000 Hz. m_endingGain carries the gain over to the next
        // piece, and the maximum below keeps it from turning negative.
        const float step = loop == m_ending ? 1 / (kFadeSeconds * float(m_rate)) : 0;
        const float gain = loop == m_ending ? m_endingGain : 1;
        for (size_t side = 0; side < 2; ++side) {
            for (int32_t i = 0; i < frames; ++i)
                outputs[side][i] += sound[side][size_t(i)] * std::max(gain - step * float(i), 0.0F);
        }
        if (loop != m_ending)
            loop->readOn();
    }
    if (m_ending) {
        m_endingGain -= float(frames) / (kFadeSeconds * float(m_rate));
        if (m_endingGain <= 0 || m_ending->hasEnded()) {
            // Cleared before the voice is let go, since idle() can free it from then on.
            m_ending = nullptr;
            m_loops.letGoOfPrevious();
        }
    }
    if (current && current->hasEnded() && !m_loops.hasNews())
        m_hasEnded = true;
}

// Detects loops that have lost sync with the beats, because the song was stopped when they started or has jumped since.
void AuditionNode::watchBeat(const SongMoment& now)
{
    const LoopVoice* loop = m_loops.current();
    const bool isOffBeat = now.isPlaying && loop && loop->isLoop() && !loop->isOnBeat() && !m_loops.hasNews();
    // Only the change to off-beat sets the flag, so one loss asks for one restart, however many
    // blocks it lasts.
    if (isOffBeat && !m_wasOffBeat)
        m_hasLostBeat = true;
    m_wasOffBeat = isOffBeat;
}

}  // namespace pelion
