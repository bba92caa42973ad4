// One plug-in at work on one block: its buses, its side chain and its extra outputs. For the real-time thread the
// stream.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

inline namespace kxaudioengine {

struct PlugCall {
    MDProcInfo input;          // in the format of the plug-in's input
    bool isConverted = false;  // from another one
    Channels output {};        // for its first output bus
    MDPlug* worker = nullptr;  // who does the work: the plug-in, or its twin on another machine
    Long latencyAhead = 0;     // of the plug-ins after it
    const float* tuning = nullptr;
};

}  // namespace kxaudioengine

// Lets the plug-in process the block, and carries out the control changes that fall into it at their frame.
void processPlug(const ProcessBlock& block, const PlannedPlug& node, const PlugCall& call);
// The same changes, all at once, for a plug-in that does not process the block.
void takeDueControls(const ProcessBlock& block, MDPlug& plug);

// The block's frames in an extra output, which now counts as written.
float* writeExtraOutput(const ProcessBlock& block, ChannelMemory& output);
// Adds the extra outputs that no stream hears to the first one, whose format is `format`.
void mixExtraOutputs(const ProcessBlock& block, const PlannedPlug& node, const Channels& output,
                     TAudioBusFormat format);
