/*
 * Turns a set of times into a gain envelope that is read in stretches, each with a level at its
 * start and its end. SetParam() stores absolute end positions; moveOn() derives the phase from
 * m_position, calculates the level at the end of the stretch and then advances. SetEnd() and
 * endNow() only move the limits of the release, whose ramp is set up by the first movement within
 * it. GetFadeValues() must not go beyond stretch(), or a change of phase is missed.
 */
#include "kxaudioengine/Sampler/Playing/CADSR.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kxaudioengine/Sampler/Controls/Fade.h"

namespace {

// Exponential ramps consist of linear segments of 1 dB.
constexpr int kSteps = 66;
constexpr int kStepsOfTime = 20;  // number of segments within an exponential decay or release time

// The additional last entry stays 0. It is the lower neighbour of step 66 when levelOnRamp() and
// placeOnRamp() interpolate, and the target of a sustain of 0.
const std::array<double, kSteps + 2> kDecibels = [] {
    std::array<double, kSteps + 2> levels {};
    for (int step = 0; step <= kSteps; ++step)
        levels[size_t(step)] = std::pow(10.0, -step * 0.05);
    return levels;
}();

double levelOnRamp(double position, double ramp)
{
    const double steps = position * kSteps / ramp;
    const auto step = size_t(std::clamp(int(steps), 0, kSteps));
    return kDecibels[step] + (steps - double(step)) * (kDecibels[step + 1] - kDecibels[step]);
}

// Converts a level to a position on the ramp, in segments from 0 dB.
double placeOnRamp(double level)
{
    if (level >= 1)
        return 0;
    size_t step = 1;
    while (step <= kSteps && kDecibels[step] > level)
        ++step;
    // The inverse of levelOnRamp(): for a level of 0.5, the search stops at step 7 (0.447), and
    // interpolating back towards step 6 (0.501) gives about 6.02.
    return double(step) - (level - kDecibels[step]) / (kDecibels[step - 1] - kDecibels[step]);
}

}  // namespace

Long CADSR::SetParam(const Times& times, Long startPosition)
{
    *this = {};
    m_attackEnd = times.attack;
    m_holdEnd = times.attack + times.hold;
    m_attackCurve = times.attackCurve;
    m_isExponential = times.isExponential;
    m_sustain = std::min(times.sustain, 1.0);
    Long decay = 0;
    if (m_isExponential) {
        const auto steps = Long(std::ranges::count_if(kDecibels, [&](double level) { return level > m_sustain; }));
        m_sustain = kDecibels[size_t(steps)];
        // The given time covers a decay of up to 20 steps; deeper ones take proportionally longer.
        // With 1000 frames, a decay by 7 steps lasts 1000 frames and one by 40 steps 2000.
        const Long stepsOfTime = std::min<Long>(steps, kStepsOfTime);
        if (steps > 0) {
            m_decayRamp = Long(int64_t(times.decay) * kSteps / stepsOfTime);
            decay = Long(int64_t(times.decay) * steps / stepsOfTime);
        }
    } else if (m_sustain < 1) {
        decay = m_decayRamp = times.decay + times.decay / 10;
    }
    m_decayEnd = m_holdEnd + decay;
    const Long release = releaseDuration(times.release);
    m_releaseStart = times.releaseStart;
    m_releaseEnd = m_releaseStart + release;
    m_level = m_attackEnd > 0 ? 0 : decay > 0 ? 1 : m_sustain;
    skip(startPosition);
    return release;
}

Long CADSR::releaseDuration(Long release) const
{
    return m_isExponential ? Long(int64_t(release) * kSteps / kStepsOfTime) : release + release / 10;
}

Long CADSR::SetEnd(Long position, Long release)
{
    if (m_position < m_releaseStart) {
        const Long duration = release < 0 ? m_releaseEnd - m_releaseStart : releaseDuration(release);
        m_releaseStart = position;
        m_releaseEnd = position + duration;
        // Going back to a start in the past preserves the full length: at position 500, a release
        // of 300 frames set to start at 400 still plays 300 frames, from the current level.
        m_position = std::min(m_position, position);
    }
    return m_releaseEnd;
}

Long CADSR::endNow(Long release)
{
    if (isSounding()) {
        // A start of 0 makes isSounding() false, so a second call changes nothing. Clearing the
        // ramp lets a new one begin at the current level, even during a release.
        m_releaseStart = 0;
        m_releaseEnd = m_position + (m_isExponential ? releaseDuration(release) : release);
        m_releaseRamp = 0;
    }
    return m_releaseEnd;
}

CADSR::Segment CADSR::segment() const
{
    // The release is tested first, as it can start before the attack, hold or decay is over.
    if (m_position >= m_releaseStart)
        return m_position < m_releaseEnd ? Segment::Release : Segment::Over;
    if (m_position < m_attackEnd)
        return Segment::Attack;
    if (m_position < m_holdEnd)
        return Segment::Hold;
    return m_position < m_decayEnd ? Segment::Decay : Segment::Sustain;
}

Long CADSR::stretchOfSegment() const
{
    switch (segment()) {
    case Segment::Attack: return std::min(m_attackEnd, m_releaseStart) - m_position;
    case Segment::Hold: return std::min(m_holdEnd, m_releaseStart) - m_position;
    case Segment::Decay: return std::min(m_decayEnd, m_releaseStart) - m_position;
    case Segment::Sustain: return m_releaseStart - m_position;
    case Segment::Release: return m_releaseEnd - m_position;
    default: return kNoRelease;
    }
}

CADSR::Levels CADSR::moveOn(Long frames)
{
    if (m_releaseRamp == 0 && segment() == Segment::Release)
        beginRelease();
    const double from = m_level;
    // This must precede the change of m_position: levelAt() takes the phase from the old position,
    // so the last level of an attack still comes from the attack's curve.
    m_level = levelAt(m_position + frames);
    m_position += frames;
    return { from, m_level };
}

void CADSR::moveFar(Long frames)
{
    while (frames > 0) {
        const Long count = std::min(frames, stretch());
        GetFadeValues(count);
        frames -= count;
    }
}

// The release starts at the current level, in any phase of the envelope.
void CADSR::beginRelease()
{
    m_releaseRamp = m_releaseEnd - m_position;
    if (m_isExponential) {
        // The ramp is entered where it has the current level: at -6 dB, 6/66 of it count as
        // passed. It therefore reaches its end before m_releaseEnd, and the level is 0 from there
        // on.
        m_releaseOffset = placeOnRamp(m_level) * m_releaseRamp / kSteps - m_position;
    } else {
        m_sustain = m_level;
        m_releaseOffset = -double(m_position);
    }
}

// Returns the level at the end of a linear segment that starts now.
double CADSR::levelAt(Long position) const
{
    switch (segment()) {
    case Segment::Attack: return Fade(m_attackEnd, m_attackCurve).at(position);
    case Segment::Hold: return 1;
    case Segment::Decay: {
        const Long passed = position - m_holdEnd;
        // The end must be m_sustain itself, because isSustained() compares the level with it
        // exactly.
        if (position >= m_decayEnd || passed >= m_decayRamp)
            return m_sustain;
        return m_isExponential ? levelOnRamp(passed, m_decayRamp)
                               : m_sustain + (1 - m_sustain) * (m_decayRamp - passed) / m_decayRamp;
    }
    case Segment::Sustain: return m_sustain;
    case Segment::Release: {
        const double passed = position + m_releaseOffset;
        if (position >= m_releaseEnd || passed >= m_releaseRamp)
            return 0;
        return m_isExponential ? levelOnRamp(passed, m_releaseRamp)
                               : m_sustain * (m_releaseRamp - passed) / m_releaseRamp;
    }
    default: return 0;
    }
}
