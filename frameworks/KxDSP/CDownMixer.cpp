/*
 * Turns speaker angles into a left and a right gain per source channel, and applies these gains to
 * blocks of sound. Coefficients() must run before Process(), which only reads the stored gains and
 * the source format.
 */
#include "frameworks/KxDSP/CDownMixer.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float kMinus3dB = 0.70710678F;
constexpr float kRadians = std::numbers::pi_v<float> / 180;

void mix(const float* __restrict from, float* __restrict left, float* __restrict right, int32_t frames, float leftGain,
         float rightGain)
{
    // Adds to what is there, so left and right must already hold the front channels. Neither may
    // overlap `from`, as __restrict promises.
    for (int32_t i = 0; i < frames; ++i) {
        left[i] += from[i] * leftGain;
        right[i] += from[i] * rightGain;
    }
}

}  // namespace

void CDownMixer::Coefficients(TAudioBusFormat target, TAudioBusFormat source, const float* targetAngles,
                              const float* sourceAngles)
{
    m_target = target;
    m_source = source;
    m_gains = {};
    const float width = std::sin(std::abs(targetAngles[1]) * kRadians);
    for (int i = 0; i < channelCount(source); ++i) {
        const float angle = sourceAngles[i];
        // Such a channel keeps the gains of 0 set above.
        if (angle == kNoAngle)
            continue;
        // Positive angles are on the right. With target speakers at 30 degrees, `width` is 0.5: a
        // source at 0 degrees gets side 0 and gains of 0.707 each, one at 30 gets side 1 and gains
        // 0 and 1. One at 110 would get 1.88, is limited to 1, and ends with 0 and 0.707.
        const float side = std::clamp(std::sin(angle * kRadians) / width, -1.0F, 1.0F);
        const float share = (side + 1) * std::numbers::pi_v<float> / 4;
        const float loudness = std::abs(angle) > 90 ? kMinus3dB : 1.0F;
        m_gains[size_t(i)] = { loudness * std::cos(share), loudness * std::sin(share) };
    }
}

void CDownMixer::Process(const float* const* inputs, float* const* outputs, int32_t frames) const
{
    // Process the front channels first, as their buffers may be those of the outputs.
    float* left = outputs[0];
    float* right = outputs[1];
    const Gains first = m_gains[0];
    const Gains second = m_gains[1];
    for (int32_t i = 0; i < frames; ++i) {
        // Both samples are read before either output is written, which makes mixing in place
        // possible.
        const float a = inputs[0] ? inputs[0][i] : 0.0F;
        const float b = inputs[1] ? inputs[1][i] : 0.0F;
        left[i] = a * first.left + b * second.left;
        right[i] = a * first.right + b * second.right;
    }
    for (int channel = 2; channel < channelCount(m_source); ++channel) {
        if (inputs[channel])
            mix(inputs[channel], left, right, frames, m_gains[size_t(channel)].left, m_gains[size_t(channel)].right);
    }
}
