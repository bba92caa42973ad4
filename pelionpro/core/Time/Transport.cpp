#include "pelionpro/core/Time/Transport.h"

#include <algorithm>
#include <cmath>

#include "platform/base/WrappedPosition.h"
#include "platform/midi/Midi.h"

namespace pelion {

namespace {

constexpr int64_t kTicksPerClock = kPnTicksPerQuarter / 24;
// All MIDI clocks, and all beats of any meter, coincide with a step.
constexpr int64_t kTicksPerStep = 20;
static_assert(kTicksPerClock % kTicksPerStep == 0 && ticksPerBeat({1, kPnShortestBeat}) % kTicksPerStep == 0);

}  // namespace

void Transport::start(bool rewinds)
{
    uint32_t wish = m_wish;
    while (!m_wish.compare_exchange_weak(wish, (wish | kPlays) + (rewinds ? kRewind : 0))) {}
}

int64_t Transport::position() const
{
    return m_wish / kRewind == m_followedWish / kRewind ? std::max<int64_t>(int64_t(m_ticks), 0) : 0;
}

// ---- For plug-ins

void Transport::startSongFrom(int32_t position) { m_startFrom = position; }

KxDSPSongPosition Transport::songPosition(int32_t position) const
{
    constexpr int mostTries = 8;  // the writing thread may have been interrupted
    int32_t from = 0;
    double ticks = 0;
    double ticksPerFrame = 0;
    for (int tries = 0; tries < mostTries; ++tries) {
        const uint32_t before = m_shown;
        from = m_shownPosition;
        ticks = m_shownTicks;
        ticksPerFrame = m_shownTicksPerFrame;
        if (before % 2 == 0 && before == m_shown)
            break;
    }
    const PnMeter bar = meter;
    ticks += double(framesBetween(from, position)) * ticksPerFrame;
    return {ticksPerFrame > 0, tempo, ticks / double(ticksPerBeat(bar)), bar.numerator, bar.denominator};
}

void Transport::show(const Block& block, double ticks)
{
    ++m_shown;
    m_shownPosition = block.position;
    m_shownTicks = ticks;
    m_shownTicksPerFrame = m_followedWish & kPlays ? block.ticksPerFrame : 0;
    ++m_shown;
}

// ---- Time

// Whether a plug-in has requested a start at a later position.
bool Transport::mustWait(const Block& block)
{
    const int64_t from = m_startFrom;
    if (from == kNowhere)
        return false;
    const int32_t ahead = framesBetween(block.position, int32_t(from));
    return ahead >= block.frames && double(ahead) < block.rate;
}

void Transport::followWish(int64_t frame, const Block& block)
{
    const uint32_t wish = m_wish;
    const uint32_t before = m_followedWish;
    if (wish == before)
        return;
    if (wish / kRewind != before / kRewind) {
        if ((wish & kPlays) && mustWait(block))
            return;
        constexpr double latestStart = 2;  // in seconds; older requests are ignored
        const int64_t from = m_startFrom.exchange(kNowhere);
        const double played = from == kNowhere ? 0 : double(framesBetween(int32_t(from), block.position));
        m_ticks = std::abs(played) < latestStart * block.rate ? played * block.ticksPerFrame : 0;
        m_nextStep = 0;
    }
    m_followedWish = wish;
    if (wish & kPlays)
        pulse(m_nextStep == 0 ? midi::Start : midi::Continue, frame);
    else if (before & kPlays)
        pulse(midi::Stop, frame);
}

std::optional<Transport::Beat> Transport::advance(int32_t frames, double rate, int32_t position)
{
    const int64_t firstFrame = m_frames;
    const double ticksPerFrame = tempo * kPnTicksPerQuarter / (60 * rate);
    const Block block {frames, position, rate, ticksPerFrame};
    followWish(firstFrame, block);
    show(block, m_ticks);
    std::optional<Beat> beat;
    if (m_followedWish & kPlays) {
        constexpr double audiblyLate = 0.005;  // in seconds
        const PnMeter bar = meter;
        const double from = m_ticks;
        const double to = from + frames * ticksPerFrame;
        const double earliestClick = from - audiblyLate * rate * ticksPerFrame;
        for (; double(m_nextStep) < to; m_nextStep += kTicksPerStep) {
            const auto frame = std::clamp(int32_t((double(m_nextStep) - from) / ticksPerFrame), 0, frames - 1);
            if (m_nextStep % kTicksPerClock == 0)
                pulse(midi::Clock, firstFrame + frame);
            if (m_nextStep % ticksPerBeat(bar) == 0 && double(m_nextStep) >= earliestClick)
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
    return pulse ? std::optional(PnClockPulse {pulse->status, m_frames - pulse->frame}) : std::nullopt;
}

}  // namespace pelion
