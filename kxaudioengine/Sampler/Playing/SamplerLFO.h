// A low-frequency oscillator of the sampler. Plain records; nothing here allocates or locks.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

// Random numbers of one sampler.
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

    // Moves on by so many frames, and answers a value from -period to period. A period of 0 stands still at 0.
    Long StepLFO(Long period, LFOWaveform waveform, Long frames, SamplerRandom& random);
    // The same from 0 to 127; 127 when it stands still.
    Long stepSource(Long period, LFOWaveform waveform, Long frames, SamplerRandom& random);
};

}  // namespace kxaudioengine

// The period under a modulation of its speed: above 0 faster, below 0 slower.
Long modulatedPeriod(Long period, Long speed);
