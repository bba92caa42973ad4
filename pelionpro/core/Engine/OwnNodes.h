// Internal processing nodes (such as meters and the metronome) that run in engine streams like plug-ins, but are not
// offered to the user. They have the first numbers of the host's plug-ins; Lv2PlugIns has the others.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

class CDriver;

namespace pelion {

class OwnNode : public MDPlug {
public:
    enum Kind : Long { Click, Tap, Peak, Loop, NumKinds };

    // Registers the nodes with the engine. Call it before the engine starts.
    static void install();
    // Creates a node with `channels` inputs and outputs; null on failure. Release it with DisposePlug.
    static OwnNode* make(CDriver& engine, Kind kind, Long channels);

protected:
    // For nodes that only listen: copies inputs to outputs.
    static void passOn(const MDPlugInputBusList& inputs, const MDPlugOutputBusList& outputs, Long frames);
    static size_t numChannels(const MDPlugBus& bus) { return bus.format > kBusMono ? 2 : 1; }
};

}  // namespace pelion
