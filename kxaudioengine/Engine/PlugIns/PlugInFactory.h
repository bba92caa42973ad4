// Makes the engine's own plug-ins by their prototype id:
//     0 to 2            built-in: gainer, I/O, external instrument
//     3 to 13           sampler, in 11 variants
//     14 to 16          hybrid sampler, in 3 variants
//     17 and on         plug-ins of the DSP library, then those of the host
//     10000 and above   the plug-in with that id less 10000, once for each channel
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class MDPlug;

// The ids before those of the DSP library.
constexpr Long kNumOwnPlugIns = 17;
constexpr short kFirstMultiMonoPlugIn = 10000;

// Starts the DSP library for the kind of host that the features tell, and returns the number of its plug-ins.
Long initDSPLibrary(bool isHost32);

// A new plug-in that the caller owns; null for ids without one. The engine gets the host's plug-ins from the
// host, and wraps those for surround itself.
MDPlug* makePlugIn(short id, Long numDSPPlugIns);
