// Scrubbing: plays a track's file forwards or backwards at any speed, which the host sets with SetVariPitchDelta.
// FilePlayer keeps the blocks before and after the position loaded.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"
#include "kxaudioengine/Engine/Playing/SmoothGain.h"

inline namespace kxaudioengine {

inline bool isScrubbing(const EngineState& state) { return state.scrubEnabled && state.runState >= 0; }

}  // namespace kxaudioengine

// Returns the track's signal; silence while the file is not moving or not loaded, after a fade-out.
MDProcInfo scrub(const ProcessBlock& block, const PlannedStream& track);

// Fades a track's file out if the disk is late, and in again when data are available.
void fadeFile(const ProcessBlock& block, const MDProcInfo& signal, SmoothGain& gain, bool goesOn);
