// A gain that fades: it reaches a new value within a given number of frames, or at once if nothing was played yet.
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
    void follow(float target, Long fadeLength, Long frames, Apply apply)
    {
        const float start = m_current;
        if (start != m_reached) {  // it was reset
            m_left = 0;
            m_slope = 0;
        }
        if (start == kNone || fadeLength < 1)
            m_current = target;
        else if (start != target && (target != m_target || m_left < 1))
            m_left = fadeLength;
        m_target = target;

        Long done = 0;
        while (m_current != target && done < frames) {
            const float from = m_current;
            const Long part = std::min({m_left, frames - done, kSegment});
            m_current = advance(from, part);
            apply(done, part, GainRamp {from, (m_current - from) / float(part)});
            done += part;
        }
        if (m_current == target) {
            m_left = 0;
            m_slope = 0;
        }
        m_reached = m_current;
        if (done < frames)
            apply(done, frames - done, GainRamp {target, 0});
    }

    // The current gain; negative before the first block. This and the next functions are thread-safe.
    float now() const { return m_current; }
    // Resets the gain: the next frames start at their target, or at `gain`, without a fade.
    void startAnew() { m_current = kNone; }
    void startAt(float gain) { m_current = gain; }

private:
    static constexpr float kNone = -1.0F;
    // A fade consists of straight ramps of this many frames, which sounds like the curve itself.
    static constexpr Long kSegment = 16;

    // Returns the gain after the next `frames` frames. The fade is a cubic curve that ends level, and begins with the
    // slope that the gain already has: so a straight line's two kinks, which can be heard as clicks, are missing, and
    // a fader that moves is followed smoothly.
    float advance(float from, Long frames)
    {
        const float rise = m_target - from;
        const auto left = float(m_left);
        float slope = m_slope * left;  // over the rest of the fade
        // Steeper, or in the other direction, the curve would overshoot.
        slope = rise > 0 ? std::clamp(slope, 0.0F, 3 * rise) : std::clamp(slope, 3 * rise, 0.0F);
        const float square = 3 * rise - 2 * slope;
        const float cube = slope - 2 * rise;
        const float x = float(frames) / left;
        m_left -= frames;
        m_slope = (slope + x * (2 * square + x * 3 * cube)) / left;
        return m_left == 0 ? m_target : from + x * (slope + x * (square + x * cube));
    }

    Relaxed<float> m_current = kNone;
    float m_reached = kNone;  // m_current after the last block
    float m_target = kNone;
    float m_slope = 0;  // per frame
    Long m_left = 0;    // remaining frames of the fade
};

}  // namespace kxaudioengine
