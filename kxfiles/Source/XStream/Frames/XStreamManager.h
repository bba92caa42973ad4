// The one object behind XStreamInitialize(): it reads the settings and owns the threads that serve reads.
#pragma once

#include "kxfiles/Source/XStream/Frames/XStreamFeederQueue.h"

class XStreamManager {
public:
    // Creates the manager if it does not exist. Its threads inherit the priority of the calling thread.
    static OSStatus Start();
    // Completes all queued reads, then releases the manager.
    static void Shutdown();
    // Null if there is none. After Shutdown() a manager rejects further reads. Thread-safe.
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
