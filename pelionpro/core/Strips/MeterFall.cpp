/*
 * Lets a meter's level drop exponentially with the time between readings, lifts it at once to a
 * reading that is at least as high, and keeps the highest recent level as the peak.
 */
#include "pelionpro/core/Strips/MeterFall.h"

#include <algorithm>
#include <cmath>

namespace pelion {

namespace {

constexpr uint64_t kHold = 60'000;
constexpr uint64_t kPeakHold = 2'000'000;
constexpr float kDecibelsPerMicrosecond = 20e-6F;
constexpr float kNothing = 1e-5F;  // -100 dB

}  // namespace

void MeterFall::read(float value, uint64_t now)
{
    const uint64_t fallsFrom = std::max(m_lastRead + kHold, m_lastFall);
    if (now > fallsFrom) {
        // After falling for 100,000 µs, the exponent is -2 dB / 20 = -0.1, which scales the level
        // by about 0.79.
        m_level *= std::pow(10.0F, -kDecibelsPerMicrosecond * float(now - fallsFrom) / 20.0F);
        m_lastFall = now;
    }
    if (value > 0 && value >= m_level) {
        m_level = value;
        m_lastRead = now;
    }
    if (m_level < kNothing)
        m_level = 0;
    if (m_level >= m_peak || now - m_lastPeak > kPeakHold) {
        m_peak = m_level;
        m_lastPeak = now;
    }
}

}  // namespace pelion
