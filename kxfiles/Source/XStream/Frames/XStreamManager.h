// The one object behind XStreamInitialize(): it reads the settings and owns the threads that serve reads.
#pragma once

#include "kxfiles/Source/XStream/Frames/XStreamFeederQueue.h"

class XStreamManager {
public:
    // Makes the manager unless there is one. Its threads take their priority from the calling thread.
    static OSStatus Start();
    // Serves the reads that are queued, and drops the manager.
    static void Shutdown();
    // Null while there is none. One that is shut down meanwhile refuses further reads. Thread-safe.
    static std::shared_ptr<XStreamManager> Current();

    explicit XStreamManager(int basePriority)
        : m_feederQueues {XStreamFeederQueue(basePriority), XStreamFeederQueue(basePriority - 2)}
    {
    }

    // All reads of all streams go to the first queue, so that no two reads of a file run at the same time.
    XStreamFeederQueue& FeederQueue() { return m_feederQueues[0]; }

private:
    XStreamFeederQueue m_feederQueues[2];
};
