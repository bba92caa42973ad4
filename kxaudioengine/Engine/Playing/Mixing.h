// Output stage of a stream: meters, pan, volume, and mixing into its destinations. Gain changes are ramped over the
// host's ramp length.
//
// Plain functions for the real-time thread that plays the stream. They process the frames of the block; a signal's
// channels point to its first frame.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

class MDPlug;

// Records the signal's peaks for the host's meters and for the stream's silence detection. Returns the highest peak. If
// that is NaN or above kLoudestSample, the signal is damaged.
float LevelMeter(const ProcessBlock& block, const MDProcInfo& signal, MDStream& stream);

// Runs the signal through a pan plug-in and replaces it by the output. The buffers of the original signal are not
// changed.
void ProcessPan(const ProcessBlock& block, MDPlug& node, MDProcInfo& signal);

// Mixes the signal into a destination with the volume of that path. If `bounce` is given, that plug-in receives the
// result, which then contains only this signal. `isAudible` is false if the signal is all zeros.
void AddToMix(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo signal, bool isAudible,
              MDPlug* bounce = nullptr);
// Applies scheduled volume changes that are due.
void takeDueLevels(const ProcessBlock& block, MDVolume& volume);
// Call it instead of AddToMix if there is no signal.
void skipMix(const ProcessBlock& block, MDVolume& volume);

// Applies the faders of an output and of the master.
void MulVolume(const ProcessBlock& block, float* samples, const PlannedStream& output);

// Converts the signal to another format. New channels are in the level's scratch buffers; the original ones are not
// changed.
void MDConvertBusFormat(const ProcessBlock& block, MDProcInfo& signal, TAudioBusFormat target);
