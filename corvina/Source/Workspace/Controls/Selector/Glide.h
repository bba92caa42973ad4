// A value that moves smoothly to a new target within an eighth of a second. If the target changes again before that,
// the value jumps.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

class Glide {
public:
    float value() const { return m_value; }
    void jumpTo(float target)
    {
        m_value = m_target = target;
        m_timeLeft = 0;
    }
    void glideTo(float target)
    {
        if (m_value != m_target)
            return jumpTo(target);
        m_start = m_value;
        m_target = target;
        m_timeLeft = target == m_start ? 0 : duration;
    }
    // Returns true while the value is moving, and when it has just arrived.
    bool advance(float seconds)
    {
        if (m_timeLeft <= 0)
            return false;
        m_timeLeft = std::max(m_timeLeft - seconds, 0.0F);
        const float way = (1 + std::cos(std::numbers::pi_v<float> * m_timeLeft / duration)) / 2;
        m_value = m_timeLeft > 0 ? std::lerp(m_start, m_target, way) : m_target;
        return true;
    }

private:
    static constexpr float duration = 0.125F;

    float m_start = 0;
    float m_target = 0;
    float m_value = 0;
    float m_timeLeft = 0;
};
