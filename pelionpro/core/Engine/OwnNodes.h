// The framework's own nodes, which work in streams of the engine but are no plug-ins for the user. The engine makes
// them as the first of the plug-ins that its host adds; Lv2PlugIns has the others.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

class CDriver;

namespace pelion {

class OwnNode : public MDPlug {
public:
    enum Kind : Long { Click, Tap, Peak, Loop, NumKinds };

    // Tells the engine how to make them, before it starts.
    static void install();
    // With so many channels in and out; null when that fails. It is given back with DisposePlug.
    static OwnNode* make(CDriver& engine, Kind kind, Long channels);

protected:
    // For nodes that only listen: the signal goes through as it is.
    static void passOn(const MDPlugInputBusList& inputs, const MDPlugOutputBusList& outputs, Long frames);
    static size_t numChannels(const MDPlugBus& bus) { return bus.format > kBusMono ? 2 : 1; }
};

}  // namespace pelion
