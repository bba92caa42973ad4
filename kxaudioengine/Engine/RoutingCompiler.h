// Turns the host's settings into a RoutingPlan and publishes it. Host's thread only.
#pragma once

#include "kxaudioengine/Engine/EngineParts.h"

class RoutingCompiler {
public:
    explicit RoutingCompiler(EngineParts& parts) : m_parts(parts) {}

    // Something changed: compileIfNeeded() will have work.
    void request() { m_pending = true; }
    // When it returns, no thread plays what the settings no longer name, unless one hangs (PublishedPlan::isHanging).
    void compileIfNeeded();

private:
    EngineParts& m_parts;
    bool m_pending = false;
};

// Gives a stream memory for the channels of surround signals that it lacks: 0 or kMemFullErr. Nothing for stereo ones.
Long CheckForChannelMemory(MDStream& stream, uint32_t channels);
