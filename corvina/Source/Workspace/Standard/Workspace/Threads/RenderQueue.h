// The render commands on their way to the draw thread. A thread can gather its commands in a group, which travels as
// one command and so is drawn in one frame. Thread-safe, but not real-time safe.
#pragma once

#include <atomic>
#include <functional>

#include "corvina/Source/Foundation/WsNonBlockingQueue.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/renderItemStore.h"

class RenderQueue {
public:
    explicit RenderQueue(std::function<void()> wakeDrawThread) : m_wakeDrawThread(std::move(wakeDrawThread)) {}

    // Without a renderer, commands are dropped. That is the initial state.
    void setHasRenderer(bool hasRenderer) { m_hasRenderer = hasRenderer; }

    // Adds the command to the calling thread's group, or else to the queue and wakes the draw thread.
    void add(renderItemStore command);
    // Calls can be nested. A finished group waits in the queue for wakeForGroups(); an empty one is dropped.
    void beginGroup();
    void endGroup();
    void wakeForGroups();

    // On the thread that has the context.
    std::optional<renderItemStore> take() { return m_drawQueue.dequeueObject(); }

private:
    WsNonBlockingQueue<renderItemStore> m_drawQueue {16};
    std::function<void()> m_wakeDrawThread;
    std::atomic<bool> m_hasRenderer = false;
    std::atomic<bool> m_drawItemUpdateFlag = false;
};
