// The sampler's low-frequency oscillator. Real-time safe.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

// Random number generator of one sampler.
class SamplerRandom {
public:
    int16_t next()
    {
        m_state = uint32_t(uint64_t(m_state) * 16807 % 0x7FFFFFFF);
        const auto value = int16_t(m_state);
        return value == INT16_MIN ? int16_t(0) : value;
    }

private:
    uint32_t m_state = 1;
};

enum LFOWaveform : Long { kTriangle, kSawDown, kSawUp, kSquareUp, kSquareDown, kRandom, kRandomGlide };

struct SamplerLFO {
    Long phase = 0;  // from minus a period to a period
    Long lastPeriod = 0;
    Long direction = 1;
    Long randomValue = 0;
    Long previousRandom = 0;
    Long steps = 0;

    // Advances by `frames`, and returns a value from -period to period. With a period of 0 it returns 0.
    Long StepLFO(Long period, LFOWaveform waveform, Long frames, SamplerRandom& random);
    // Like StepLFO(), but returns 0 to 127; 127 if the LFO is stopped.
    Long stepSource(Long period, LFOWaveform waveform, Long frames, SamplerRandom& random);
};

}  // namespace kxaudioengine

// The period after speed modulation: -50 halves the speed, 100 doubles it, and 200 doubles it again.
Long modulatedPeriod(Long period, Long speed);
