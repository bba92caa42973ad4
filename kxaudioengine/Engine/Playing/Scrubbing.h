// What a track sounds like while its file moves past the playhead at any speed, forwards or backwards: the host sets
// the speed with SetVariPitchDelta. FilePlayer keeps the blocks on both sides ready.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"
#include "kxaudioengine/Engine/Playing/SmoothGain.h"

inline namespace kxaudioengine {

inline bool isScrubbing(const EngineState& state) { return state.scrubEnabled && state.runState >= 0; }

}  // namespace kxaudioengine

// Silence while the file rests, or where it has not been read. It fades before that.
MDProcInfo scrub(const ProcessBlock& block, const PlannedStream& track);

// Lets what a track hears of its file end softly when the disk has not read on, and begin so when it has.
void fadeFile(const ProcessBlock& block, const MDProcInfo& signal, SmoothGain& gain, bool goesOn);
