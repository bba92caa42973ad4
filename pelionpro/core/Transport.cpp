/*
 * Turns wishes to start, rewind and stop into a running tick count and timed MIDI clock messages.
 * Controlling threads only change m_wish; advance() takes it over through followWish() at the
 * start of a block, walks the steps in that block, queues their pulses and returns the last beat.
 * takePulse() empties the queue for the sender.
 */
#include "pelionpro/core/Transport.h"

#include <algorithm>

#include "platform/midi/Midi.h"

namespace pelion {

namespace {

constexpr int64_t kTicksPerClock = kPnTicksPerQuarter / 24;
// Every clock and every beat of any meter falls on a step.
constexpr int64_t kTicksPerStep = 20;
static_assert(kTicksPerClock % kTicksPerStep == 0 && ticksPerBeat({1, kPnShortestBeat}) % kTicksPerStep == 0);

}  // namespace

void Transport::start(bool rewinds)
{
    uint32_t wish = m_wish;
    // Counting above the play bit makes a rewind noticeable even while playing: a wish of 1
    // becomes 3, whereas a start without rewind leaves it at 1.
    while (!m_wish.compare_exchange_weak(wish, (wish | kPlays) + (rewinds ? kRewind : 0))) {}
}

int64_t Transport::position() const { return m_wish / kRewind == m_followedWish / kRewind ? int64_t(m_ticks) : 0; }

void Transport::followWish(int64_t frame)
{
    const uint32_t wish = m_wish;
    const uint32_t before = m_followedWish;
    if (wish == before)
        return;
    if (wish / kRewind != before / kRewind) {
        m_ticks = 0;
        m_nextStep = 0;
    }
    // Stored after the ticks are reset: position() gives 0 while a rewind is pending, and must not
    // find the old ticks once the counts agree.
    m_followedWish = wish;
    if (wish & kPlays)
        pulse(m_nextStep == 0 ? midi::Start : midi::Continue, frame);
    else if (before & kPlays)
        pulse(midi::Stop, frame);
}

std::optional<Transport::Beat> Transport::advance(int32_t frames, double rate)
{
    const int64_t firstFrame = m_frames;
    followWish(firstFrame);
    std::optional<Beat> beat;
    if (m_followedWish & kPlays) {
        const PnMeter bar = meter;
        const double ticksPerFrame = tempo * kPnTicksPerQuarter / (60 * rate);
        const double from = m_ticks;
        const double to = from + frames * ticksPerFrame;
        // A step exactly at the end is left to the next block. At 120 bpm and 48000 Hz, clocks are
        // 1000 frames apart.
        for (; double(m_nextStep) < to; m_nextStep += kTicksPerStep) {
            const auto frame = std::clamp(int32_t((double(m_nextStep) - from) / ticksPerFrame), 0, frames - 1);
            if (m_nextStep % kTicksPerClock == 0)
                pulse(midi::Clock, firstFrame + frame);
            if (m_nextStep % ticksPerBeat(bar) == 0)
                beat = {frame, m_nextStep / ticksPerBeat(bar) % bar.numerator == 0};
        }
        m_ticks = to;
    }
    m_frames = firstFrame + frames;
    return beat;
}

std::optional<PnClockPulse> Transport::takePulse()
{
    const auto pulse = m_pulses.take();
    // A pulse at frame 1100 is 156 frames old once m_frames is 1256.
    return pulse ? std::optional(PnClockPulse {pulse->status, m_frames - pulse->frame}) : std::nullopt;
}

}  // namespace pelion
