// Gains that go from 0 to 1 or back, along a line or a curve. Thread-safe.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

class Fade {
public:
    enum Direction { In, Out };

    // A fade over `length` steps. Curve 0 is a line; above 0 the gain stays low for long, below 0 it stays high, the
    // more the farther from 0.
    Fade(Long length, Long curve, Direction direction = In)
        : m_length(length), m_curve(curve), m_direction(direction)
    {
    }

    Fade() = default;

    Long length() const { return m_length; }
    // The gain at 0 to length(). A fade without a length is over.
    double at(double position) const;

    // Fades frames that lie `stride` samples apart, the first of them at `position`. The output is contiguous.
    void Process(float* output, const float* input, Long position, Long frames, Long stride = 1) const;
    // The same as a crossfade: `other` gets the mirrored gain.
    void XProcess(float* output, const float* input, const float* other, Long position, Long frames,
                  Long stride = 1) const;

private:
    Long m_length = 0;
    Long m_curve = 0;
    Direction m_direction = In;
};

}  // namespace kxaudioengine

// A gain of about equal power for `part` of `whole`.
double CalcEqPowerGain(Long part, Long whole);
