// What the positions of the sampler's controls mean: times, rates, levels. Plain functions; from any thread.
#pragma once

#include <array>

#include "kxaudioengine/Engine/EngineTypes.h"

// Envelope times: milliseconds, or frames of them.
Long CalcVolumeADRFrames(Long position, Long range);
Long CalcFilterADRFrames(Long position, Long range, double sampleRate);
// Milliseconds of a glide.
Long glideTime(Long position, Long range);
// Cents of a pitch modulation, drawn to whole semitones that are near.
Long CalcPitchMod(Long amount, Long range);
// Sustains: (position / 127)².
double sustainLevel(Long position);

// LFO rates. The first 34 positions are note values, the others frequencies; the first frequency stands still.
constexpr int kNumNoteRates = 34;
constexpr int kNumLFORates = 128;
const char* noteRateName(Long position);
Long milliHertz(Long position);
// The frames of a whole period; 0 when it stands still.
Long lfoPeriod(Long position, double sampleRate, float tempo);

// Gains by key, in dB: `volume` at key 60, `keyScale` more 60 keys higher.
void CalcVolumeTable(std::array<float, 128>& gains, Long volume, Long keyScale);
// Gains by velocity, from `fixed` to `viaVelocity` half decibels; `curve` as in Fade.
void CalcVelocityTable(std::array<float, 128>& gains, Long fixed, Long viaVelocity, Long curve);

// 2^(cents / 1200).
float pitchRatio(Long cents);
double decibelGain(double decibels);
