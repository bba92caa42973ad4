// An output of a stream: its main output or a send.
#pragma once

#include <memory>

#include "kxaudioengine/Engine/Streams/MDVolume.h"

class MDDelayLine;
class MDStream;

struct MDSend {
    // Host thread; real-time threads read the RoutingPlan. Both pointers are set or both null; they are equal if
    // there is a single destination.
    MDStream* destination = nullptr;
    MDStream* secondDestination = nullptr;
    bool postPan = false;          // the signal is taken after the pan plug-in; always true for the main output
    bool keepsDestination = false;  // keeps its destination in low-latency mode
    std::shared_ptr<MDDelayLine> delayLine;  // created by the routing compiler

    MDVolume volume;
};
