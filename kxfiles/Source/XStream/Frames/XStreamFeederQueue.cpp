/*
 * Runs reads on one thread, which takes them from a ring of slots guarded by m_mutex. A Read()
 * that cannot be served at once queues a pointer to a Waiter on its own stack, and sleeps until
 * run() posts it. After Stop(), put() refuses new slots while take() still hands out the queued
 * ones.
 */
#include "kxfiles/Source/XStream/Frames/XStreamFeederQueue.h"

#include <pthread.h>

#include <algorithm>
#include <utility>

#include "kxfiles/Source/XStream/Frames/XStreamConverter.h"
#include "platform/base/Semaphore.h"

namespace {

thread_local bool isFeederThread = false;

}  // namespace

struct XStreamFeederQueue::Waiter {
    XStreamFrameRequest& request;
    Semaphore done;
};

XStreamFeederQueue::XStreamFeederQueue(int priority) : m_thread([this, priority] { run(priority); }) {}

OSStatus XStreamFeederQueue::Enqueue(std::shared_ptr<XStreamConverter> converter, const XStreamFrameRequest& request)
{
    return put({std::move(converter), request});
}

OSStatus XStreamFeederQueue::Read(std::shared_ptr<XStreamConverter> converter, XStreamFrameRequest& request)
{
    // The feeder thread must not wait for the queue, which only it empties.
    if (isFeederThread || isIdle()) {
        converter->ReadFrames(request);
        return request.status;
    }
    Waiter waiter {request, Semaphore()};
    if (const OSStatus status = put({std::move(converter), {}, &waiter}))
        return status;
    waiter.done.wait();
    return request.status;
}

void XStreamFeederQueue::Stop()
{
    {
        const std::lock_guard lock(m_mutex);
        // Later calls, such as the destructor's, return here, because a thread can be joined only
        // once.
        if (std::exchange(m_stopping, true))
            return;
    }
    m_workCondition.notify_all();
    m_spaceCondition.notify_all();
    m_thread.join();
}

bool XStreamFeederQueue::isIdle()
{
    const std::lock_guard lock(m_mutex);
    // m_isServing covers a request that has left the ring but is not finished.
    return m_pendingCount == 0 && !m_isServing && !m_stopping;
}

OSStatus XStreamFeederQueue::put(Slot slot)
{
    {
        std::unique_lock lock(m_mutex);
        m_spaceCondition.wait(lock, [this] { return m_pendingCount < kCapacity || m_stopping || isFeederThread; });
        // The feeder thread gets here with a full ring, as waiting for space would block it
        // forever.
        if (m_stopping || m_pendingCount == kCapacity)
            return kXStreamNotRunning;
        // With m_readIndex at 509 and 3 slots pending, the new one goes to 512 % 511 = 1.
        m_slots[(m_readIndex + m_pendingCount++) % kCapacity] = std::move(slot);
    }
    m_workCondition.notify_one();
    return 0;
}

// Returns false if the queue was stopped and is empty.
bool XStreamFeederQueue::take(Slot& slot)
{
    {
        std::unique_lock lock(m_mutex);
        m_isServing = false;
        m_workCondition.wait(lock, [this] { return m_pendingCount > 0 || m_stopping; });
        if (m_pendingCount == 0)
            return false;
        slot = std::move(m_slots[m_readIndex]);
        m_readIndex = (m_readIndex + 1) % kCapacity;
        --m_pendingCount;
        m_isServing = true;
    }
    m_spaceCondition.notify_one();
    return true;
}

void XStreamFeederQueue::run(int priority)
{
    isFeederThread = true;
    pthread_setname_np(pthread_self(), "stream feeder");
    sched_param parameters {};
    parameters.sched_priority =
        std::clamp(priority, sched_get_priority_min(SCHED_RR), sched_get_priority_max(SCHED_RR));
    pthread_setschedparam(pthread_self(), SCHED_RR, &parameters);

    // Clearing the slot releases the converter before take() waits, so an idle queue does not keep
    // a closed stream alive.
    for (Slot slot; take(slot); slot = {}) {
        slot.converter->ReadFrames(slot.waiter ? slot.waiter->request : slot.request);
        if (slot.waiter)
            slot.waiter->done.post();
    }
}
