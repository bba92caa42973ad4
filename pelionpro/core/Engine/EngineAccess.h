// Lets any thread use the running engine and its objects, although the main thread may destroy them at any time:
//
//     const EnginePass pass;                     // any thread; never blocks
//     if (CDriver* engine = pass.engine())
//         engine->MidiEvent(...);
//
//     link = nullptr;                            // the main thread
//     engineAccess::waitForOthers();             // no thread uses the old target of `link` any more
#pragma once

#include "platform/base/GracePeriod.h"

class CDriver;

namespace pelion {

class EnginePass {
public:
    EnginePass();
    // Null while the engine is restarting.
    CDriver* engine() const { return m_engine; }

private:
    Pass m_pass;
    CDriver* m_engine;
};

namespace engineAccess {

// Sets the engine for new passes, and waits until no pass uses the previous one. Main thread only, outside passes.
void publish(CDriver* engine);
void waitForOthers();
// The grace period of these passes, for other published values.
GracePeriod& passes();

}  // namespace engineAccess

}  // namespace pelion
