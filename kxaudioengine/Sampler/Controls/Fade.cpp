/*
 * Computes fade gains from a rational curve and multiplies samples by them; a fade-out is the same
 * curve read from the end.
 */
#include "kxaudioengine/Sampler/Controls/Fade.h"

double Fade::at(double position) const
{
    constexpr double kBend = 10;
    const double length = m_length;
    if (m_length <= 0)
        return m_direction == In ? 1 : 0;
    const double x = m_direction == In ? position : length - position;
    const double curve = m_curve;
    // Both formulas give 0 at x = 0 and 1 at x = length. Halfway through a length of 100, curve 10
    // gives 500 / 1500 = 0.33, and curve -10 gives 1000 / 1500 = 0.67.
    if (m_curve > 0)
        return kBend * x / (length * (curve + kBend) - curve * x);
    return (kBend - curve) * x / (kBend * length - curve * x);
}

void Fade::Process(float* output, const float* input, Long position, Long frames, Long stride) const
{
    for (Long i = 0; i < frames; ++i)
        output[i] = float(at(position + i)) * input[int64_t(i) * stride];
}

void Fade::XProcess(float* output, const float* input, const float* other, Long position, Long frames,
                    Long stride) const
{
    for (Long i = 0; i < frames; ++i) {
        const int64_t from = int64_t(i) * stride;
        output[i] = float(at(position + i)) * input[from] + float(at(m_length - position - i)) * other[from];
    }
}

double CalcEqPowerGain(Long part, Long whole)
{
    // The gain is 1 if part equals whole, and 24 / 34 = 0.71 at half. The test for 0 also avoids 0
    // / 0 when whole is 0.
    return part == 0 ? 0.0 : 24.0 * part / (10.0 * whole + 14.0 * part);
}
