// Processes one block with a stream's plug-ins. For the real-time thread that plays the stream.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

// Runs the signal through the stream's plug-ins, in place. If the format is kBusUnknown, the signal is silent, and the
// plug-ins only apply due control changes. Bypass changes are crossfaded. Returns the new format, or kBusUnknown if an
// instrument has become silent.
TAudioBusFormat PluginProcess(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal);
