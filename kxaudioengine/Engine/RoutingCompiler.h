// Turns the host's settings into a RoutingPlan and publishes it. Host's thread only.
#pragma once

#include "kxaudioengine/Engine/EngineParts.h"

class RoutingCompiler {
public:
    explicit RoutingCompiler(EngineParts& parts) : m_parts(parts) {}

    // Something changed: compileIfNeeded() will have work.
    void request() { m_pending = true; }
    void compileIfNeeded();

    // Takes a plug-in out of the running plan at once. False when a thread hangs in it.
    bool withdraw(const MDPlug* plug);

private:
    EngineParts& m_parts;
    bool m_pending = false;
};
