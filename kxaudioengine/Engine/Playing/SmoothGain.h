// A gain that never jumps: it reaches a new value within a given number of frames, or at once when nothing has sounded
// yet.
#pragma once

#include <algorithm>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"

inline namespace kxaudioengine {

class SmoothGain {
public:
    // The next `frames` frames on the way to `target`. Calls apply(first, frames, ramp) for each stretch of them,
    // moving or constant. Real-time thread.
    template <typename Apply>
    void follow(float target, Long rampLength, Long frames, Apply apply)
    {
        const float from = m_current;
        if (from == kNone || rampLength < 1)
            m_current = target;
        else if (from != target && (target != m_target || m_left < 1))
            m_left = rampLength;
        m_target = target;

        Long moving = 0;
        if (m_current != target) {
            moving = std::min(m_left, frames);
            const GainRamp ramp { from, (target - from) / float(m_left) };
            apply(Long(0), moving, ramp);
            m_left -= moving;
            m_current = m_left == 0 ? target : ramp.at(moving);
        }
        if (moving < frames)
            apply(moving, frames - moving, GainRamp { target, 0 });
    }

    // What it has reached; below 0 without a past. From any thread, as the next ones.
    float now() const { return m_current; }
    // The gain has no past: the next frames begin at their target, or at `gain`.
    void startAnew() { m_current = kNone; }
    void startAt(float gain) { m_current = gain; }

private:
    static constexpr float kNone = -1.0F;
    Relaxed<float> m_current = kNone;
    float m_target = kNone;
    Long m_left = 0;  // frames still to go
};

}  // namespace kxaudioengine
