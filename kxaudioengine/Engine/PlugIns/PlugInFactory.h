// Creates plug-ins by their prototype id:
//     0 to 2            built-in: gainer, I/O, external instrument
//     3 to 13           sampler, in 11 variants
//     14 to 16          hybrid sampler, in 3 variants
//     17 and on         plug-ins of the DSP library, then those of the host
//     10000 and above   multi-mono version of the plug-in (id - 10000)
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class MDPlug;

// Number of ids before those of the DSP library.
constexpr Long kNumOwnPlugIns = 17;
constexpr short kFirstMultiMonoPlugIn = 10000;

// Initialises the DSP library for the host's features, and returns the number of its plug-ins.
Long initDSPLibrary(bool isHost32);

// Creates a plug-in, owned by the caller; null for unknown ids. The host's own plug-ins and multi-mono versions are
// created elsewhere in the engine.
MDPlug* makePlugIn(short id, Long numDSPPlugIns);
