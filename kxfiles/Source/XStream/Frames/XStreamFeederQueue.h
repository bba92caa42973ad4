// A thread that serves frame reads one at a time, in the order in which they were queued. Thread-safe.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "kxfiles/Source/XStream/XStreamTypes.h"

class XStreamConverter;

class XStreamFeederQueue {
public:
    static constexpr size_t kCapacity = 511;

    // The thread gets this round-robin priority, or the nearest valid one; where the system refuses, it runs without.
    // Throws std::system_error when it cannot be started.
    explicit XStreamFeederQueue(int priority);
    ~XStreamFeederQueue() { Stop(); }

    // Copies the request, without allocating; its completion routine is called on the queue's thread. Waits while the
    // queue is full, unless it is called from such a routine. Returns kXStreamNotRunning when nothing was queued.
    OSStatus Enqueue(std::shared_ptr<XStreamConverter> converter, const XStreamFrameRequest& request);

    // Waits until the request has been served, and returns its status. When no other request is before it, and from a
    // completion routine, it is served at once on the caller's thread: handing it over costs more than most reads, and
    // a long one would hold up the streams that play.
    OSStatus Read(std::shared_ptr<XStreamConverter> converter, XStreamFrameRequest& request);

    // Refuses new requests, serves those that are queued, and ends the thread. Not from a completion routine.
    void Stop();

private:
    struct Waiter;

    struct Slot {
        std::shared_ptr<XStreamConverter> converter;  // shared, because its stream may be closed before its turn
        XStreamFrameRequest request;
        Waiter* waiter = nullptr;
    };

    bool isIdle();
    OSStatus put(Slot slot);
    bool take(Slot& slot);
    void run(int priority);

    std::mutex m_mutex;
    std::condition_variable m_workCondition;
    std::condition_variable m_spaceCondition;
    std::array<Slot, kCapacity> m_slots;
    size_t m_readIndex = 0;
    size_t m_pendingCount = 0;
    bool m_isServing = false;
    bool m_stopping = false;
    std::thread m_thread;
};
