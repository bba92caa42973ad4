// The threads of process levels 0 to 6. The device thread sets a level's target position and wakes its thread, which
// then processes blocks until it has reached the target. Level 7 has no thread: it runs in the device callback.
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

    // Host thread. InitMPThreads decides by the number of CPU cores which levels have their own thread.
    void InitMPThreads();
    void ExitMPThreads();
    // Stops scheduling and waits until all threads are idle. Threads that are still busy after one second are replaced,
    // and the plug-ins that block them are reported to the host. Resets all load statistics.
    void SyncMPThreads();
    // Frees replaced threads that have finished.
    void collect();

    // Device thread. Wakes a level's thread; returns false if it has none.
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
