// The queue through which the program's threads hand work to one another: any number of threads add, one takes. Objects
// stand in it as shared pointers, small records by value:
//
//     WsNonBlockingQueue<std::shared_ptr<WsMouseEvent>> events;
//     events.addObject(event);
//     while (auto event = events.dequeueObject())
//         (*event)->invoke();
//
// The queue wakes nobody: its owner posts the semaphore that the taking thread sleeps on. Nothing may add or take while
// the queue is destroyed; objects that are left in it are let go.
#pragma once

#include <cstddef>
#include <optional>
#include <utility>

#include "platform/base/HandoffQueue.h"

template <typename T>
class WsNonBlockingQueue {
public:
    // `roomForPlaying`: how many objects playing threads may add between two visits of the taking thread, however many
    // the others add. Choose it for the longest time that the taking thread can be busy.
    explicit WsNonBlockingQueue(size_t roomForPlaying = 4096) : m_objects(roomForPlaying) {}

    // Adds at the end. The queue grows when it is full, so that no object is lost. From any thread but those that play.
    void addObject(T object) { m_objects.add(std::move(object)); }

    // Adds at the end without lock or allocation, for the MIDI thread and others that play. False when their room is
    // used up, which means that the taking thread hangs; the object stays with the caller, who keeps it for a later try
    // or leaves it to an object that says the same anew.
    [[nodiscard]] bool addObjectWhilePlaying(T&& object) { return m_objects.tryAdd(std::move(object)); }

    // Takes the oldest object out; nothing when the queue is empty. Only the one thread that takes.
    std::optional<T> dequeueObject() { return m_objects.take(); }

private:
    HandoffQueue<T> m_objects;
};
