// Converts control positions to times, rates and levels. Plain, thread-safe functions.
#pragma once

#include <array>

#include "kxaudioengine/Engine/EngineTypes.h"

// Envelope times. Despite its name, the first one returns milliseconds.
Long CalcVolumeADRFrames(Long position, Long range);
Long CalcFilterADRFrames(Long position, Long range, double sampleRate);  // in frames
// Duration of a glide in milliseconds.
Long glideTime(Long position, Long range);
// Pitch modulation in cents; snaps to nearby whole semitones.
Long CalcPitchMod(Long amount, Long range);
// Sustains: (position / 127)².
double sustainLevel(Long position);

// LFO rates. The first 34 positions are note values, the others frequencies; the first frequency is 0.
constexpr int kNumNoteRates = 34;
constexpr int kNumLFORates = 128;
const char* noteRateName(Long position);
Long milliHertz(Long position);
// The LFO's period in frames; 0: stopped.
Long lfoPeriod(Long position, double sampleRate, float tempo);
// LFO 1's delay in milliseconds. Positions below 0 are fade-outs, which get shorter towards -9999: returns their time
// below 0.
constexpr Long lfoDelay(Long position) { return position < 0 ? -10'000 - position : position; }

// Calculates gains by key. In dB: `volume` at key 60, and `keyScale` more at key 120.
void CalcVolumeTable(std::array<float, 128>& gains, Long volume, Long keyScale);
// Calculates gains by velocity, from `fixed` to `viaVelocity`, in units of 0.5 dB; for `curve` see Fade.
void CalcVelocityTable(std::array<float, 128>& gains, Long fixed, Long viaVelocity, Long curve);

// 2^(cents / 1200).
float pitchRatio(Long cents);
double decibelGain(double decibels);
