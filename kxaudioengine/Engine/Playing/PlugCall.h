// Processes one block with one plug-in, including its buses, side chain and extra outputs. For the real-time thread
// that plays the stream.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

inline namespace kxaudioengine {

struct PlugCall {
    MDProcInfo input;          // in the format of the plug-in's input
    bool isConverted = false;  // input was converted from another format
    Channels output {};        // buffers for its first output bus
    MDPlug* worker = nullptr;  // the plug-in that does the processing: itself or its counterpart on another machine
    Long latencyAhead = 0;     // total latency of the plug-ins after it
    const float* tuning = nullptr;
};

}  // namespace kxaudioengine

// Processes the block, and applies scheduled control changes sample-accurately.
void processPlug(const ProcessBlock& block, const PlannedPlug& node, const PlugCall& call);
// Applies due control changes at once, for a plug-in that does not process the block.
void takeDueControls(const ProcessBlock& block, MDPlug& plug);

// Returns the block's frames in an extra output and marks it as written.
float* writeExtraOutput(const ProcessBlock& block, ChannelMemory& output);
// Mixes extra outputs that are not connected to a stream into the main output, whose format is `format`.
void mixExtraOutputs(const ProcessBlock& block, const PlannedPlug& node, const Channels& output,
                     TAudioBusFormat format);
