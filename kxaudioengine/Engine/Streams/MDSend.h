// One way out of a stream: its main output or a send.
#pragma once

#include <memory>

#include "kxaudioengine/Engine/Streams/MDVolume.h"

class MDDelayLine;
class MDStream;

struct MDSend {
    // Host's thread; real-time threads read the RoutingPlan. Both set or both null; equal for a single destination.
    MDStream* destination = nullptr;
    MDStream* secondDestination = nullptr;
    bool postPan = false;          // takes the signal after the pan plug-in; always so for the main output
    bool keepsDestination = false;  // in low-latency mode
    std::shared_ptr<MDDelayLine> delayLine;  // made by the routing compiler

    MDVolume volume;
};
