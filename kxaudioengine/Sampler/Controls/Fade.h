// Linear or curved fades between 0 and 1. Thread-safe.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

class Fade {
public:
    enum Direction { In, Out };

    // A fade over `length` steps. `curve` 0 is linear. With positive values the gain stays low longer, with negative
    // values it stays high longer.
    Fade(Long length, Long curve, Direction direction = In)
        : m_length(length), m_curve(curve), m_direction(direction)
    {
    }

    Fade() = default;

    Long length() const { return m_length; }
    // The gain at a position from 0 to length(). A fade of length 0 has its final gain.
    double at(double position) const;

    // Applies the fade to frames that are `stride` samples apart, starting at `position`. The output is contiguous.
    void Process(float* output, const float* input, Long position, Long frames, Long stride = 1) const;
    // Crossfade: `other` is mixed in with the mirrored gain.
    void XProcess(float* output, const float* input, const float* other, Long position, Long frames,
                  Long stride = 1) const;

private:
    Long m_length = 0;
    Long m_curve = 0;
    Direction m_direction = In;
};

}  // namespace kxaudioengine

// An approximately equal-power gain for the fraction `part` / `whole`.
double CalcEqPowerGain(Long part, Long whole);
