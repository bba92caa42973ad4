// A stream's plug-ins at work on one block. For the real-time thread the stream.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

// Runs the signal through the stream's plug-ins; the result lies where the signal lay. Without a format the signal is
// silence, and the plug-ins only carry out what is due. One that is bypassed, or back again, fades over. Answers the
// new format: that of silence when an instrument has ended.
TAudioBusFormat PluginProcess(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal);
