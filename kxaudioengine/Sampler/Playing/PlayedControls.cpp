/*
 * Converts control positions into the values that voices play with: frames, cents, levels and gain
 * tables. The ModulationMatrix has to take the same values first, because the volume table depends
 * on its amounts.
 */
#include "kxaudioengine/Sampler/Playing/PlayedControls.h"

#include <algorithm>

#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"

void PlayedControls::take(const SamplerValues& values, const ModulationMatrix& modulation, double sampleRate)
{
    constexpr Long kRange = 127;
    tuneCents = values[kControlCoarseTune] * 100 + values[kControlFineTune];
    glideFrames = Long(glideTime(values[kControlGlideTime], kRange) * sampleRate * 0.001);
    const Long pitcher = values[kControlPitcher];
    const Long viaVelocity = values[kControlPitcherVelocity];
    isPortamento = pitcher == 0 && viaVelocity == 0;
    // The end of the range that applies at velocity 0; the matrix's pitcher node adds the distance
    // to the other end.
    pitcherBase = pitcher < 0 && viaVelocity <= 0 ? viaVelocity : pitcher;

    const SamplerControl rates[] = { kControlLFO1Rate, kControlLFO2Rate, kControlLFO3Rate };
    for (size_t i = 0; i < std::size(rates); ++i)
        lfo[i].period = lfoPeriod(values[rates[i]], sampleRate, values.tempo);
    lfo[0].waveform = LFOWaveform(values[kControlLFO1Waveform]);
    lfo[1].waveform = LFOWaveform(values[kControlLFO2Waveform]);
    lfo1DelayFrames = Long(lfoDelay(values[kControlLFO1Delay]) * sampleRate * 0.001);

    const auto frames = [&](SamplerControl control) {
        return CalcFilterADRFrames(values[control], kRange, sampleRate);
    };
    const auto milliseconds = [&](SamplerControl control) { return CalcVolumeADRFrames(values[control], kRange); };
    env1 = { frames(kControlEnv1Attack), frames(kControlEnv1Decay), sustainLevel(values[kControlEnv1Sustain]),
             frames(kControlEnv1Release) };
    const Long sustain = values[kControlEnv2Sustain];
    // The level is in hundredths here. A position above 0 yields at least 1, so that rounding down
    // cannot turn a quiet sustain into silence.
    env2 = { milliseconds(kControlEnv2Attack), milliseconds(kControlEnv2Decay),
             std::max(Long(sustainLevel(sustain) * 100), Long(sustain > 0)), milliseconds(kControlEnv2Release) };

    const Long voices = std::min<Long>(values[kControlVoices], Long(unisonSpread.size()));
    unisonSpread = { -0.75F, 0.75F };
    if (!values[kControlUnison] || values[kControlVoices] < 2) {
        unisonSpread = {};
    } else if (values[kControlMonoMode] != kPoly && voices >= 3) {
        // Spreads the voices evenly from -1 to 1: three get -1, 0 and 1. Two voices, or polyphonic
        // ones, keep the narrower 0.75.
        for (Long i = 0; i < voices; ++i)
            unisonSpread[size_t(i)] = -1 + float(i) * 2 / float(voices - 1);
    }

    // The volume is lowered by the full amount of the adjusted modulation, which its source then
    // adds back as it rises.
    const std::array<Long, 5> tableControls { values[kControlVolume] - modulation.amountOf(kDestRelativeVolumeAdjusted),
                                              values[kControlKeyScale], values[kControlLevelFixed],
                                              values[kControlLevelVelocity], values.velocityCurve };
    // The tables are only calculated again if one of their controls has changed. Anything that
    // must be updated on each call belongs above this return.
    if (tableControls == m_tableControls)
        return;
    m_tableControls = tableControls;
    CalcVolumeTable(keyGain, tableControls[0], tableControls[1]);
    CalcVelocityTable(velocityGain, tableControls[2], tableControls[3], tableControls[4]);
}
