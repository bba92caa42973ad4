// What a sampler's controls mean to the sound: times in frames, gains as factors. The real-time thread makes it anew
// when a control has changed.
#pragma once

#include <array>

#include "kxaudioengine/Sampler/Playing/ModulationMatrix.h"
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"

inline namespace kxaudioengine {

struct PlayedControls {
    void take(const SamplerValues& values, const ModulationMatrix& modulation, double sampleRate);

    Long tuneCents = 0;
    Long glideFrames = 0;
    bool isPortamento = true;  // glides go from key to key; else from a fixed interval,
    Long pitcherBase = 0;      // in semitones

    struct {
        Long period = 0;       // in frames; 0 stands still
        LFOWaveform waveform = kTriangle;
    } lfo[3];
    Long lfo1DelayFrames = 0;  // below 0 it fades out

    struct {                   // the filter's, in frames
        Long attack = 0;
        Long decay = 0;
        double sustain = 0;
        Long release = 0;
    } env1;
    struct {                   // the amplitude's, in ms and percent
        Long attack = 0;
        Long decay = 0;
        Long sustain = 0;
        Long release = 0;
    } env2;

    std::array<float, 128> keyGain {};
    std::array<float, 128> velocityGain {};
    std::array<float, 8> unisonSpread {};

private:
    std::array<Long, 5> m_tableControls { INT32_MIN };  // what the tables were made of
};

}  // namespace kxaudioengine
