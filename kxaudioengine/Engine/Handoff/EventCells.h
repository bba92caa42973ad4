// Changes of volumes and controls that wait for their place on the time line. The cells of one pool wander from the
// host's thread, which queues a change, to a real-time thread, which carries it out and gives the cell back. Nobody
// allocates or waits.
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

    // A free cell, or null when all wait. Host's thread.
    EventCell* take();
    // Thread-safe.
    void giveBack(EventCell* cell);

private:
    std::array<EventCell, 2000> m_cells;
    EventCell* m_free = nullptr;                  // the host's
    std::atomic<EventCell*> m_returned = nullptr;  // given back since take() looked last
};

// The changes that wait for one volume or one plug-in, in the order in which they were queued.
class EventCellQueue {
public:
    // Host's thread.
    void push(EventCell* cell);

    // Real-time thread: the first change if its time lies before `position`, else null. The caller gives the cell back.
    EventCell* takeBefore(Position position);
    // The time of the next change that takeBefore() has seen and left, or `position` when that is earlier: how far a
    // block can be processed in one go. Later additions wait, as their time may have passed.
    Position nextTimeBefore(Position position) const;

    // Thread-safe.
    bool isEmpty() const { return m_count.load(std::memory_order_acquire) == 0; }

    // Gives all cells back. No thread plays what owns the queue.
    void clear(EventCells& cells);

private:
    void fetch();

    std::atomic<EventCell*> m_incoming = nullptr;  // newest first
    std::atomic<Long> m_count = 0;
    EventCell* m_first = nullptr;                  // the real-time thread's, oldest first
    EventCell* m_last = nullptr;
};

}  // namespace kxaudioengine
