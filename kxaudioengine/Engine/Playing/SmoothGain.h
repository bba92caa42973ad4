// A gain with ramps: it reaches a new value within a given number of frames, or at once if nothing was played yet.
#pragma once

#include <algorithm>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"

inline namespace kxaudioengine {

class SmoothGain {
public:
    // Advances by `frames` frames towards `target`. Calls apply(first, frames, ramp) for each ramped or constant
    // segment. Real-time thread.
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

    // The current gain; negative before the first block. This and the next functions are thread-safe.
    float now() const { return m_current; }
    // Resets the gain: the next frames start at their target, or at `gain`, without a ramp.
    void startAnew() { m_current = kNone; }
    void startAt(float gain) { m_current = gain; }

private:
    static constexpr float kNone = -1.0F;
    Relaxed<float> m_current = kNone;
    float m_target = kNone;
    Long m_left = 0;  // remaining frames of the ramp
};

}  // namespace kxaudioengine
