/*
 * Adds the program's own nodes and the LV2 plug-ins to the engine as one block of host plug-ins.
 * install() registers the callbacks that tell their number and create them; make() later asks the
 * engine for a node by its place in that block.
 */
#include "pelionpro/core/Engine/OwnNodes.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Audition/AuditionNode.h"
#include "pelionpro/core/Listening/TapNode.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Strips/PeakNode.h"
#include "pelionpro/core/Time/Metronome.h"

namespace pelion {

namespace {

// Includes room for plug-ins that are found later, as the engine only asks once.
constexpr Long kNumHostPlugIns = 8192;

}  // namespace

void OwnNode::install()
{
    CMDPelionInterface::SetInitMDAudioUnitPlugInsCB([] { return kNumHostPlugIns; });
    // Numbers below NumKinds are own nodes, the rest LV2 plug-ins counted from 0: 6 is LV2 plug-in
    // 2.
    CMDPelionInterface::SetNewAudioUnitPlugInCB(
        [](Long number) -> MDPlug* {
            if (number == Click)
                return new ClickNode;
            if (number == Tap)
                return new TapNode;
            if (number == Loop)
                return new AuditionNode;
            return number == Peak ? new PeakNode : PnRuntime::shared().lv2PlugIns.make(number - NumKinds);
        });
}

OwnNode* OwnNode::make(CDriver& engine, Kind kind, Long channels)
{
    CPlugIn* plugIn = nullptr;
    // The host's block is the end of the engine's list: of 8292 plug-ins, it starts at 100, and
    // Peak is 102. The index must fit into a short.
    engine.NewPlug(&plugIn, short(engine.DrvGetInfo(kDrvNumPlugIns) - kNumHostPlugIns + kind), channels, channels, -1);
    return dynamic_cast<OwnNode*>(plugIn);
}

void OwnNode::passOn(const MDPlugInputBusList& inputs, const MDPlugOutputBusList& outputs, Long frames)
{
    const auto& output = outputs.buses[0];
    for (size_t channel = 0; channel < numChannels(output); ++channel) {
        // A null input counts as silence. If input and output share a buffer, the sound is already
        // in place.
        const float* from = inputs.buses[0].channels[channel];
        float* to = output.channels[channel];
        if (!from)
            std::fill_n(to, frames, 0.0F);
        else if (from != to)
            std::copy_n(from, frames, to);
    }
}

}  // namespace pelion
