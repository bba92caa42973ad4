// Control values in the units of the audio processing: times in frames, linear gains. Recalculated on the real-time
// thread when a control has changed.
#pragma once

#include <array>

#include "kxaudioengine/Sampler/Playing/ModulationMatrix.h"
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"

inline namespace kxaudioengine {

struct PlayedControls {
    void take(const SamplerValues& values, const ModulationMatrix& modulation, double sampleRate);

    Long tuneCents = 0;
    Long glideFrames = 0;
    bool isPortamento = true;  // true: glides start at the previous key; false: at a fixed interval
    Long pitcherBase = 0;      // start of the glide in semitones, if isPortamento is false

    struct {
        Long period = 0;       // in frames; 0: stopped
        LFOWaveform waveform = kTriangle;
    } lfo[3];
    Long lfo1DelayFrames = 0;  // negative: fade-out

    struct {                   // filter envelope, in frames
        Long attack = 0;
        Long decay = 0;
        double sustain = 0;
        Long release = 0;
    } env1;
    struct {                   // amplitude envelope, in ms and percent
        Long attack = 0;
        Long decay = 0;
        Long sustain = 0;
        Long release = 0;
    } env2;

    std::array<float, 128> keyGain {};
    std::array<float, 128> velocityGain {};
    std::array<float, 8> unisonSpread {};

private:
    std::array<Long, 5> m_tableControls { INT32_MIN };  // control values from which the tables were calculated
};

}  // namespace kxaudioengine
