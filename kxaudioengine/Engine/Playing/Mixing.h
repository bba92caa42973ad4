// What happens to a stream's signal on its way out: meters, pan, volume, and the mix into its destinations. Volumes
// never jump: a gain moves to a new value within the host's ramp length.
//
// Plain functions for the real-time thread the stream. They work on the frames of the block; a signal's channels point
// at the first of them.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

class MDPlug;

// Notes the signal's peaks for the host's meters, and for the stream's own sense of silence. Answers the largest one.
float LevelMeter(const ProcessBlock& block, const MDProcInfo& signal, MDStream& stream);

// Runs the signal through a pan plug-in, and makes it what comes out. The signal's own buffers stay as they are.
void ProcessPan(const ProcessBlock& block, MDPlug& node, MDProcInfo& signal);

// Adds the signal to a destination, at the volume of the way there. With `bounce`, that plug-in gets the result, which
// then holds nothing but this signal. `isAudible` is false for a signal that is all zeros.
void AddToMix(const ProcessBlock& block, const PlannedDestination& destination, MDProcInfo signal, bool isAudible,
              MDPlug* bounce = nullptr);
// Lets changes of a volume take effect whose time has passed.
void takeDueLevels(const ProcessBlock& block, MDVolume& volume);
// In place of AddToMix when there is no signal.
void skipMix(const ProcessBlock& block, MDVolume& volume);

// The fader of an output, and the master's.
void MulVolume(const ProcessBlock& block, float* samples, const PlannedStream& output);

// Makes the signal one of another format. New channels lie in the level's scratch; the signal's own stay as they are.
void MDConvertBusFormat(const ProcessBlock& block, MDProcInfo& signal, TAudioBusFormat target);
