// The one object behind XStreamInitialize(): it reads the settings and owns the thread that serves reads.
#pragma once

#include "kxfiles/Source/XStream/Frames/XStreamFeederQueue.h"

class XStreamManager {
public:
    // Creates the manager if it does not exist. Its thread inherits the priority of the calling thread.
    static OSStatus Start();
    // Completes all queued reads, then releases the manager.
    static void Shutdown();
    // Null if there is none. After Shutdown() a manager rejects further reads. Thread-safe.
    static std::shared_ptr<XStreamManager> Current();

    explicit XStreamManager(int priority) : m_feederQueue(priority) {}

    // For all reads of all streams, so that no two reads of a file run at the same time.
    XStreamFeederQueue& FeederQueue() { return m_feederQueue; }

private:
    XStreamFeederQueue m_feederQueue;
};
