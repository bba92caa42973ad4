// Removes old sound from plug-ins that were switched off or reset: many of other makers still hold their reverb and
// echoes then. Runs silence through them until nothing is left, on a thread of its own, faster than real time.
#pragma once

#include <atomic>
#include <thread>

#include "kxaudioengine/Engine/EngineParts.h"
#include "platform/base/Semaphore.h"

inline namespace kxaudioengine {

class TailRunner {
public:
    explicit TailRunner(EngineParts& parts) : m_parts(parts) {}
    ~TailRunner() { stop(); }

    // Begins with the plug-ins of the current plan whose tail has to run out, see MDPlug::runOutTail(). Host thread.
    void wake();
    // Waits until the thread has ended; wake() starts it again. Host thread.
    void stop();

private:
    void run();
    bool runPart(PlanReader& reader) const;

    EngineParts& m_parts;
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;
    std::thread m_thread;
};

}  // namespace kxaudioengine
