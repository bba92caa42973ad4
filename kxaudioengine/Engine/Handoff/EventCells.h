// Scheduled changes of volumes and controls. The host thread takes a cell from a pool and queues a change; a real-time
// thread applies it at its time and returns the cell. Lock-free, without allocations.
#pragma once

#include <array>
#include <atomic>

#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

struct EventCell {
    EventCell* next = nullptr;
    Position time = 0;
    Long first = 0;   // volumes: the left level; controls: the control
    Long second = 0;  // volumes: the right level; controls: the value
};

class EventCells {
public:
    EventCells();

    // Returns a free cell, or null if all are in use. Host thread.
    EventCell* take();
    // Thread-safe.
    void giveBack(EventCell* cell);

private:
    std::array<EventCell, 2000> m_cells;
    EventCell* m_free = nullptr;                  // only used on the host thread
    std::atomic<EventCell*> m_returned = nullptr;  // returned since the last take()
};

// Scheduled changes of one volume or plug-in, in the order in which they were queued.
class EventCellQueue {
public:
    // Host thread.
    void push(EventCell* cell);

    // Real-time thread: removes and returns the first change if its time is before `position`, otherwise null. The
    // caller must return the cell to the pool.
    EventCell* takeBefore(Position position);
    // The time of the next change that takeBefore() has seen but not removed, or `position` if that is earlier: up to
    // here a block can be processed in one go. Ignores newer changes, as their time may have passed.
    Position nextTimeBefore(Position position) const;

    // Thread-safe.
    bool isEmpty() const { return m_count.load(std::memory_order_acquire) == 0; }

    // Returns all cells to the pool. The owner of the queue must not be processed meanwhile.
    void clear(EventCells& cells);

private:
    void fetch();

    std::atomic<EventCell*> m_incoming = nullptr;  // newest first
    std::atomic<Long> m_count = 0;
    EventCell* m_first = nullptr;                  // only used on the real-time thread, oldest first
    EventCell* m_last = nullptr;
};

}  // namespace kxaudioengine
