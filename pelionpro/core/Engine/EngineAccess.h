// How any thread reaches the running engine and what plays in it, while the main thread may take both away:
//
//     const EnginePass pass;                     // any thread; never waits
//     if (CDriver* engine = pass.engine())
//         engine->MidiEvent(...);
//
//     link = nullptr;                            // the main thread
//     engineAccess::waitForOthers();             // now nobody uses what `link` led to
#pragma once

#include "platform/base/GracePeriod.h"

class CDriver;

namespace pelion {

class EnginePass {
public:
    EnginePass();
    // Null while the engine is being made anew.
    CDriver* engine() const { return m_engine; }

private:
    Pass m_pass;
    CDriver* m_engine;
};

namespace engineAccess {

// The engine for passes that begin from now on. Returns when no pass uses the one before. Main thread, outside passes.
void publish(CDriver* engine);
void waitForOthers();
// For what is published to those passes.
GracePeriod& passes();

}  // namespace engineAccess

}  // namespace pelion
