// The queue with which the program's threads pass work to one another: many producers, one consumer. Objects are stored
// as shared pointers, small records by value:
//
//     WsNonBlockingQueue<std::shared_ptr<WsMouseEvent>> events;
//     events.addObject(event);
//     while (auto event = events.dequeueObject())
//         (*event)->invoke();
//
// The queue does not wake the consumer: its owner posts the semaphore that the consumer waits for. No thread may use
// the queue while it is destroyed. Objects that are left in it are released.
#pragma once

#include <cstddef>
#include <optional>
#include <utility>

#include "platform/base/HandoffQueue.h"

template <typename T>
class WsNonBlockingQueue {
public:
    // `roomForPlaying`: the number of objects that real-time threads can add between two visits of the consumer,
    // however many other threads add. Choose it for the longest time that the consumer can be busy.
    explicit WsNonBlockingQueue(size_t roomForPlaying = 4096) : m_objects(roomForPlaying) {}

    // Adds at the end. The queue grows when it is full, so no object is lost. Thread-safe, but not real-time safe.
    void addObject(T object) { m_objects.add(std::move(object)); }

    // Real-time safe: adds at the end without lock or allocation. Returns false if the room for real-time threads is
    // used up, which means that the consumer hangs. The caller then still has the object: it can try again later, or
    // drop the object if a later one will say the same.
    [[nodiscard]] bool addObjectWhilePlaying(T&& object) { return m_objects.tryAdd(std::move(object)); }

    // Removes and returns the oldest object; nullopt if the queue is empty. Only for the consumer thread.
    std::optional<T> dequeueObject() { return m_objects.take(); }

private:
    HandoffQueue<T> m_objects;
};
