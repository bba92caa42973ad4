/*
 * Cells circulate between the pool and the queues through stacks to which threads push. The taking
 * side empties a whole stack with one exchange and then works on a private list. As no cell is
 * popped singly from a shared stack, a reused cell cannot mislead a compare-exchange.
 */
#include "kxaudioengine/Engine/Handoff/EventCells.h"

#include <algorithm>

namespace {

// Lock-free stacks: any thread can push a cell; one thread takes all cells at once, newest first.
void addTo(std::atomic<EventCell*>& list, EventCell* cell)
{
    cell->next = list.load(std::memory_order_relaxed);
    while (!list.compare_exchange_weak(cell->next, cell, std::memory_order_release, std::memory_order_relaxed)) {
    }
}

}  // namespace

EventCells::EventCells()
{
    for (auto& cell : m_cells) {
        cell.next = m_free;
        m_free = &cell;
    }
}

EventCell* EventCells::take()
{
    if (!m_free)
        m_free = m_returned.exchange(nullptr, std::memory_order_acquire);
    EventCell* cell = m_free;
    if (cell) {
        m_free = cell->next;
        *cell = {};
    }
    return cell;
}

void EventCells::giveBack(EventCell* cell) { addTo(m_returned, cell); }

void EventCellQueue::push(EventCell* cell)
{
    // Counted before the cell becomes reachable, so that takeBefore() cannot bring the count below
    // 0.
    m_count.fetch_add(1, std::memory_order_relaxed);
    addTo(m_incoming, cell);
}

void EventCellQueue::fetch()
{
    if (!m_incoming.load(std::memory_order_relaxed))
        return;
    EventCell* newest = m_incoming.exchange(nullptr, std::memory_order_acquire);
    EventCell* oldest = nullptr;
    // Reverses the stack: cells pushed as A, B, C arrive as C, B, A and are linked as A, B, C.
    for (EventCell* cell = newest; cell;) {
        EventCell* older = cell->next;
        cell->next = oldest;
        oldest = cell;
        cell = older;
    }
    (m_first ? m_last->next : m_first) = oldest;
    // Once m_first is null, m_last may point to a returned cell, but it is not read then.
    m_last = newest;
}

EventCell* EventCellQueue::takeBefore(Position position)
{
    fetch();
    EventCell* cell = m_first;
    if (!cell || cell->time >= position)
        return nullptr;
    m_first = cell->next;
    m_count.fetch_sub(1, std::memory_order_release);
    return cell;
}

Position EventCellQueue::nextTimeBefore(Position position) const
{
    return m_first ? std::min(m_first->time, position) : position;
}

void EventCellQueue::clear(EventCells& cells)
{
    while (EventCell* cell = takeBefore(INT64_MAX))
        cells.giveBack(cell);
}
