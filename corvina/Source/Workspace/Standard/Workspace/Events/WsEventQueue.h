// The events that wait for the next calculate tick.
#pragma once

#include "corvina/Source/Foundation/WsNonBlockingQueue.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsEvent.h"

class WsEventQueue {
public:
    // Thread-safe, but not real-time safe.
    void addEvent(std::shared_ptr<WsEvent> event) { m_eventQueue.addObject(std::move(event)); }
    // Runs all waiting events, oldest first. Not thread-safe.
    void processEventsInStandardWorkspace(WsStandardWorkspace& workspace)
    {
        while (const auto event = m_eventQueue.dequeueObject())
            (*event)->invokeActionWithStandardWorkspace(workspace);
    }
    void removeAllEvents()
    {
        while (m_eventQueue.dequeueObject()) {}
    }

private:
    WsNonBlockingQueue<std::shared_ptr<WsEvent>> m_eventQueue {16};
};
