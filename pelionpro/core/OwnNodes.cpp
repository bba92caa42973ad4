/*
 * Offers the program's own nodes to the engine as plug-ins, and makes them through it. The engine
 * calls back with a kind and gets a new node, or null for an unknown kind.
 */
#include "pelionpro/core/OwnNodes.h"

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Metronome.h"
#include "pelionpro/core/TapNode.h"

namespace pelion {

namespace {

constexpr Long kNumHostPlugIns = OwnNode::NumKinds;

}  // namespace

void OwnNode::install()
{
    CMDPelionInterface::SetInitMDAudioUnitPlugInsCB([] { return kNumHostPlugIns; });
    CMDPelionInterface::SetNewAudioUnitPlugInCB(
        [](Long kind) -> MDPlug* {
            if (kind == Click)
                return new ClickNode;
            return kind == Tap ? new TapNode : nullptr;
        });
}

OwnNode* OwnNode::make(CDriver& engine, Kind kind, Long channels)
{
    CPlugIn* plugIn = nullptr;
    // The own kinds are the last plug-ins: with 12 plug-ins, 2 of them own, kind 1 has number 11.
    engine.NewPlug(&plugIn, short(engine.DrvGetInfo(kDrvNumPlugIns) - kNumHostPlugIns + kind), channels, channels, -1);
    return dynamic_cast<OwnNode*>(plugIn);
}

}  // namespace pelion
