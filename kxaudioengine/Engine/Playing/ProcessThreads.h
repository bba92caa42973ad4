// The threads of the process levels 0 to 6. The device's thread says how far a level is to get and wakes its thread,
// which then works block by block until the level is there. Level 7 needs none: it runs in the device's own call.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/EngineParts.h"

inline namespace kxaudioengine {

class ProcessThreads {
public:
    // Processes one block of a level; raises EngineState::levelPos.
    using Process = std::function<void(eProcessLevel, PlanReader&)>;

    ProcessThreads(EngineParts& parts, Process process);
    ~ProcessThreads();

    // Host's thread. InitMPThreads decides from the number of processors which levels get a thread.
    void InitMPThreads();
    void ExitMPThreads();
    // Lets nothing more be scheduled and waits until all threads are idle. Threads that still work after a second are
    // replaced, and the plug-ins that keep them named to the host. Begins all load statistics anew.
    void SyncMPThreads();
    // Frees replaced threads that have come to an end.
    void collect();

    // Device's thread. Wakes a level's thread; false when it has none.
    bool TriggerProcessThread(eProcessLevel level);

    // Thread-safe. Frames that a level still has to process.
    Long ProcessToDo(eProcessLevel level) const;
    // True while a thread works or is about to.
    bool PendingMPThreads() const;

private:
    class Worker;

    int CheckPlugMPProblem(eProcessLevel level) const;

    EngineParts& m_parts;
    Process m_process;
    std::array<std::unique_ptr<Worker>, kNumLevels> m_workers;
    std::vector<std::unique_ptr<Worker>> m_replaced;
};

}  // namespace kxaudioengine
